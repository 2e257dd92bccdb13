import { useEffect, useState } from "react";

/** A short interruption heals before anybody needs to know of it. */
const patienceMs = 1_500;

/** Says that the window has lost the host, for as long as that lasts. */
export function LostLineBar() {
  const [isLost, setIsLost] = useState(false);

  useEffect(() => {
    let patience: number | undefined;
    const follow = ({ detail }: WindowEventMap["riziro:line"]) => {
      clearTimeout(patience);
      if (detail.connected) setIsLost(false);
      else patience = window.setTimeout(() => setIsLost(true), patienceMs);
    };
    window.addEventListener("riziro:line", follow);
    return () => {
      clearTimeout(patience);
      window.removeEventListener("riziro:line", follow);
    };
  }, []);

  return (
    <div role="status">
      {isLost && (
        <p className="fixed inset-x-0 top-0 z-50 border-b border-border bg-muted px-4 py-1 text-center text-control text-muted-foreground">
          与 Riziro 的连接已断开，正在重新连接…
        </p>
      )}
    </div>
  );
}

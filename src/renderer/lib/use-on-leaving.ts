import { useEffect, useEffectEvent } from "react";

/** Calls back when the view goes or its window closes. A field gets no blur then, and its text would be lost. */
export function useOnLeaving(save: () => void): void {
  const leave = useEffectEvent(save);
  useEffect(() => {
    const onClosing = () => leave();
    window.addEventListener("riziro:closing", onClosing);
    return () => {
      window.removeEventListener("riziro:closing", onClosing);
      leave();
    };
  }, []);
}

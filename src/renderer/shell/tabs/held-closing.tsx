import { useAtom } from "jotai";
import { useRef } from "react";
import { heldClosingAtom } from "../../state";
import { Confirmation } from "../../ui/confirmation";

/** Asks before a tab takes a running program with it. */
export function HeldClosing() {
  const [held, setHeld] = useAtom(heldClosingAtom);
  const isAgreed = useRef(false);
  const leave = (agreed: boolean) => {
    isAgreed.current = agreed;
    setHeld({ ...held, isOpen: false });
  };
  return (
    <Confirmation
      isOpen={held.isOpen}
      title="还有命令正在运行"
      description={`关闭后，${held.interrupted}里的命令会中断，其中没有保存的内容会丢失。`}
      confirmLabel="中断并关闭"
      cancelLabel="继续工作"
      tone="danger"
      startsAtCancel
      onConfirm={() => leave(true)}
      onCancel={() => leave(false)}
      // The focus is back in the tab, from where it goes on to the next one.
      onClosed={() => isAgreed.current && held.close()}
    />
  );
}

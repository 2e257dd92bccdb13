import { useAtom } from "jotai";
import { heldTurnAtom } from "../../state/core-target/leave-target";
import { Confirmation } from "../../ui/confirmation";

/** Asks when something typed could not be saved before the window turns to another Core. */
export function HeldTurn() {
  const [held, setHeld] = useAtom(heldTurnAtom);
  return (
    <Confirmation
      isOpen={held !== null}
      title="有内容没能保存，仍然切换吗？"
      description="现在切换，没有保存的内容会丢失。"
      confirmLabel="仍然切换"
      tone="danger"
      startsAtCancel
      onConfirm={() => {
        setHeld(null);
        held?.goOn();
      }}
      onCancel={() => setHeld(null)}
    />
  );
}

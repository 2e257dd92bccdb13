import { useAtom, useSetAtom } from "jotai";
import { useEffect, useEffectEvent } from "react";
import { toast } from "../lib/toast";
import { useAction } from "../lib/use-action";
import { Button } from "../ui/button";
import { Confirmation } from "../ui/confirmation";
import { heldLeavingAtom, unsavedEditsAtom, type UnsavedEdits } from "../state/main-view/unsaved-edits";

/** Who closes the window again so soon has read that their edits will be lost. */
const GIVING_UP_MS = 15_000;

/** Stands beside an editor. While `isDirty`, nothing takes its text away without asking. */
export function UnsavedEditsGuard({ isDirty, save, discard }: UnsavedEdits & { isDirty: boolean }) {
  const setEdits = useSetAtom(unsavedEditsAtom);
  const [held, setHeld] = useAtom(heldLeavingAtom);
  const saveEdits = useEffectEvent(save);
  const discardEdits = useEffectEvent(discard);

  useEffect(() => {
    if (!isDirty) return;
    setEdits({ save: () => saveEdits(), discard: () => discardEdits() });
    let heldAt = -Infinity;
    const onClosing = (event: Event) => {
      if (event.timeStamp - heldAt < GIVING_UP_MS) return;
      heldAt = event.timeStamp;
      event.preventDefault();
      toast.warning("有未保存的修改", { description: "保存它，或再关闭一次窗口，放弃修改。" });
    };
    window.addEventListener("riziro:closing", onClosing);
    return () => {
      window.removeEventListener("riziro:closing", onClosing);
      setEdits(null);
    };
  }, [isDirty, setEdits]);

  const close = () => setHeld({ ...held, isOpen: false });
  function go() {
    close();
    setEdits(null);
    held.goOn();
  }
  const saveAndGo = useAction("没能保存", async () => {
    if (await save()) go();
    else close();
  });
  return (
    <Confirmation
      isOpen={held.isOpen && isDirty}
      title={held.question}
      description="没有保存的修改会丢失。"
      alternative={
        <Button
          disabled={saveAndGo.isBusy}
          onClick={() => {
            discard();
            go();
          }}
        >
          放弃修改
        </Button>
      }
      confirmLabel="保存并继续"
      isBusy={saveAndGo.isBusy}
      onConfirm={saveAndGo.run}
      onCancel={close}
    />
  );
}

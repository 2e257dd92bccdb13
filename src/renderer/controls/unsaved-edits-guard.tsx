import { useAtom, useSetAtom } from "jotai";
import { useEffect } from "react";
import { toast } from "../lib/toast";
import { useAction } from "../lib/use-action";
import { Button } from "../ui/button";
import { Confirmation } from "../ui/confirmation";
import { endEditsAtom, hasEditsAtom, heldLeavingAtom } from "../state/main-view/unsaved-edits";

/** Who closes the window again so soon has read that their edits will be lost. */
const GIVING_UP_MS = 15_000;

interface UnsavedEditsGuardProps {
  isDirty: boolean;
  /** The person has saved, and what comes of it is not known yet: they are asked only when something is left then. */
  isSaving: boolean;
  /** False when it could not be saved; whoever owns the edits says why. */
  save(): Promise<boolean>;
  discard(): void;
}

/** Stands beside an editor. While `isDirty`, nothing takes its text away without asking. */
export function UnsavedEditsGuard({ isDirty, isSaving, save, discard }: UnsavedEditsGuardProps) {
  const setHasEdits = useSetAtom(hasEditsAtom);
  const endEdits = useSetAtom(endEditsAtom);
  const [held, setHeld] = useAtom(heldLeavingAtom);

  useEffect(() => {
    if (!isDirty) return;
    setHasEdits(true);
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
      endEdits();
    };
  }, [isDirty, setHasEdits, endEdits]);

  const close = () => setHeld({ ...held, isOpen: false });
  const saveAndGo = useAction("没能保存", async () => {
    if (await save()) endEdits();
    else close();
  });
  return (
    <Confirmation
      isOpen={held.isOpen && isDirty && (!isSaving || saveAndGo.isBusy)}
      title={held.question}
      description="没有保存的修改会丢失。"
      alternative={
        <Button
          disabled={saveAndGo.isBusy}
          onClick={() => {
            discard();
            endEdits();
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

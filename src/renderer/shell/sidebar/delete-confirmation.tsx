/*
 * Draws the one dialog for whatever deletion is pending in the atom. The pending value brings its
 * own words, its removal and its core check, so this component knows nothing of what is deleted.
 */
import { useAtom } from "jotai";
import { useState } from "react";
import { toast } from "../../lib/toast";
import { Confirmation } from "../../ui/confirmation";
import { useShortcut } from "../../state/keys";
import { focusNextRow } from "./rows/row-focus";
import { reporting } from "./rows/change-session";
import { pendingDeletionAtom } from "./sidebar-atoms";

export function DeleteConfirmation() {
  const [pending, setPending] = useAtom(pendingDeletionAtom);
  // The dialog's words stay while it fades.
  const [shown, setShown] = useState(pending);
  const [isBusy, setIsBusy] = useState(false);
  // Setting state while rendering makes React render again at once, so old words never show. A
  // null is not copied.
  if (pending && pending !== shown) setShown(pending);

  // While the removal runs, neither the dialog nor the shortcut can dismiss it.
  const cancel = () => !isBusy && setPending(null);
  useShortcut("delete-item", cancel, { exclusive: true, isActive: pending !== null });

  async function confirm() {
    if (!pending) return;
    setIsBusy(true);
    if (pending.isSameCore()) await reporting(pending.failure, pending.remove());
    else toast.error("Core 已切换，未发送删除操作");
    setIsBusy(false);
    // Clears only the deletion that was confirmed; one requested meanwhile stays pending.
    setPending((current) => (current === pending ? null : current));
  }

  return (
    <Confirmation
      isOpen={pending !== null}
      title={shown?.title ?? ""}
      description={
        <>
          {shown?.name && <p className="mb-1 text-foreground">{shown.name}</p>}
          <p>{shown?.warning}</p>
        </>
      }
      confirmLabel={(isBusy && shown?.busyLabel) || (shown?.confirmLabel ?? "")}
      confirmTestId={shown?.confirmTestId}
      tone="danger"
      isBusy={isBusy}
      onConfirm={() => void confirm()}
      onCancel={cancel}
      onClosed={focusNextRow}
    />
  );
}

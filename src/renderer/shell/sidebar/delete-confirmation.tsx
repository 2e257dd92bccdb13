import { useAtom } from "jotai";
import { useState } from "react";
import { Confirmation } from "../../ui/confirmation";
import { useShortcut } from "../../state/keys";
import { focusNextRow } from "./rows/row-focus";
import { useConversationActions } from "./rows/conversation-actions";
import { pendingDeletionAtom } from "./sidebar-atoms";

export function DeleteConfirmation() {
  const [pending, setPending] = useAtom(pendingDeletionAtom);
  // Its words stay while it fades.
  const [title, setTitle] = useState("");
  const [isBusy, setIsBusy] = useState(false);
  const { remove } = useConversationActions();
  if (pending && pending.title !== title) setTitle(pending.title);

  const cancel = () => !isBusy && setPending(null);
  useShortcut("delete-item", cancel, { exclusive: true, isActive: pending !== null });

  async function confirm() {
    if (!pending) return;
    setIsBusy(true);
    await remove(pending);
    setIsBusy(false);
    setPending((current) => (current === pending ? null : current));
  }

  return (
    <Confirmation
      isOpen={pending !== null}
      title="确认删除对话"
      description={
        <>
          <p className="mb-1 text-foreground">{title}</p>
          <p>删除后将无法恢复，确定要删除这个对话吗？</p>
        </>
      }
      confirmLabel="删除"
      tone="danger"
      isBusy={isBusy}
      onConfirm={() => void confirm()}
      onCancel={cancel}
      onClosed={focusNextRow}
    />
  );
}

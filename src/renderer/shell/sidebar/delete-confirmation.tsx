import { useAtom } from "jotai";
import { useState } from "react";
import { Confirmation } from "../../ui/confirmation";
import { useConversationActions } from "./list/conversation-actions";
import { pendingDeletionAtom } from "./sidebar-atoms";

export function DeleteConfirmation() {
  const [id, setId] = useAtom(pendingDeletionAtom);
  const [isBusy, setIsBusy] = useState(false);
  const { remove } = useConversationActions();

  async function confirm() {
    if (!id) return;
    setIsBusy(true);
    await remove(id);
    setIsBusy(false);
    setId((pending) => (pending === id ? null : pending));
  }

  return (
    <Confirmation
      isOpen={id !== null}
      title="确认删除对话"
      description="删除后将无法恢复，确定要删除这个对话吗？"
      confirmLabel="删除"
      tone="danger"
      isBusy={isBusy}
      onConfirm={() => void confirm()}
      onCancel={() => setId(null)}
    />
  );
}

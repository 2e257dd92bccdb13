/*
 * Asks for confirmation before a message is deleted and warns how many others go with it. When it
 * opens it loads the conversation's branch tree and counts what lies below the message. Confirming
 * marks the dialog busy, waits for `onConfirm` and then closes.
 */
import type { BranchTreeSnapshot } from "@riziro/shared/messages";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { Confirmation } from "../../ui/confirmation";

interface DeleteMessageDialogProps {
  conversationId: string;
  messageId: string;
  onConfirm(): Promise<void>;
  onClose(): void;
}

/** Asks before a message goes, and says what goes with it. */
export function DeleteMessageDialog({ conversationId, messageId, onConfirm, onClose }: DeleteMessageDialogProps) {
  const [isDeleting, setIsDeleting] = useState(false);
  // Null until the tree has loaded, and still null if loading fails. The warning then leaves out
  // the number, and deleting stays possible.
  const [following, setFollowing] = useState<number | null>(null);

  useEffect(() => {
    // Cleared on unmount and when the ids change, so that a late answer for another message cannot
    // set the count.
    let isCurrent = true;
    desktopAPI.getBranchTree(conversationId).then(
      (tree) => isCurrent && setFollowing(countFollowing(tree, messageId)),
      (error: unknown) => console.error("[DeleteMessageDialog] 读取节点树失败:", error),
    );
    return () => {
      isCurrent = false;
    };
  }, [conversationId, messageId]);

  async function confirm() {
    setIsDeleting(true);
    try {
      await onConfirm();
    } finally {
      onClose();
    }
  }
  return (
    <Confirmation
      isOpen
      title="确认删除"
      description={
        <>
          删除后无法恢复。
          {following !== null && following > 0 && (
            <>
              它后面的 <strong className="font-semibold tabular-nums">{following}</strong>{" "}
              条消息（包括其他分支里的）会一起删除。
            </>
          )}
        </>
      }
      tone="danger"
      confirmLabel={isDeleting ? "删除中..." : "删除"}
      isBusy={isDeleting}
      onConfirm={() => void confirm()}
      onCancel={onClose}
    />
  );
}

/**
 * Counts the descendants in all branches, without the message itself; an unknown id gives 0. A
 * stack takes the place of recursion, so a long conversation does not deepen the call stack. If a
 * has children b and c, and b has d, then c is popped (1), then b (2), which pushes d (3).
 */
export function countFollowing({ nodes }: Pick<BranchTreeSnapshot, "nodes">, messageId: string): number {
  let count = 0;
  const waiting = [...(nodes[messageId]?.childIds ?? [])];
  for (let id = waiting.pop(); id !== undefined; id = waiting.pop()) {
    count++;
    waiting.push(...(nodes[id]?.childIds ?? []));
  }
  return count;
}

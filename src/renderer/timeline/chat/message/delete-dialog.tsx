/*
 * Confirms the deletion of a message together with its descendants. It first loads the branch
 * tree, counts what lies below the message and puts that into a sentence. Nothing is drawn until
 * this sentence, or the fallback after a failed load, is there. Confirming awaits the caller's
 * deletion and then closes.
 */
import type { BranchTreeSnapshot } from "@riziro/shared/messages";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { focusHome } from "../../../state/keys";
import { Confirmation } from "../../../ui/confirmation";

interface DeleteMessageDialogProps {
  conversationId: string;
  messageId: string;
  onConfirm(): Promise<void>;
  onClose(): void;
}

/** Asks before a message goes, and says what goes with it. */
export function DeleteMessageDialog({ conversationId, messageId, onConfirm, onClose }: DeleteMessageDialogProps) {
  const [isDeleting, setIsDeleting] = useState(false);
  const [extent, setExtent] = useState<string | null>(null);

  useEffect(() => {
    // Guards against a late answer: after closing or a change of message, the old count must not
    // be shown.
    let isCurrent = true;
    desktopAPI.getBranchTree(conversationId).then(
      (tree) => isCurrent && setExtent(describeExtent(countFollowing(tree, messageId))),
      (error: unknown) => {
        console.error("[DeleteMessageDialog] 读取节点树失败:", error);
        if (isCurrent) setExtent("将删除这条消息和它后面的所有消息。");
      },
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
      // Runs after a failure too, so the dialog never stays stuck in its busy state.
      onClose();
    }
  }
  if (extent === null) return null;
  return (
    <Confirmation
      isOpen
      title="确认删除"
      description={
        <>
          <p>
            <span className="text-foreground">{extent}</span>
            <span>删除后无法恢复。</span>
          </p>
          <p className="mt-2 text-control text-warning">
            提示：建议同时删除对话对（用户消息和对应的助手回复），否则可能因数据结构变化导致模型无法正常返回对话。
          </p>
        </>
      }
      tone="danger"
      confirmLabel={isDeleting ? "删除中..." : "删除"}
      isBusy={isDeleting}
      onConfirm={() => void confirm()}
      onCancel={onClose}
      // The button that had the focus may have gone with its message.
      onClosed={() => isDeleting && focusHome()}
    />
  );
}

/**
 * The message itself is not in `following`, hence the one added to the total.
 */
function describeExtent(following: number): string {
  if (following === 0) return "将删除这 1 条消息。";
  return `将删除 ${following + 1} 条消息：这一条，以及各个分支里跟在它后面的 ${following} 条。`;
}

/**
 * Walks all branches with a stack. If the message has children b and c, and d hangs below b, the
 * result is 3 and the dialog speaks of 4 messages. An id that is not in the tree gives 0.
 */
function countFollowing({ nodes }: Pick<BranchTreeSnapshot, "nodes">, messageId: string): number {
  let count = 0;
  const waiting = [...(nodes[messageId]?.childIds ?? [])];
  for (let id = waiting.pop(); id !== undefined; id = waiting.pop()) {
    count++;
    waiting.push(...(nodes[id]?.childIds ?? []));
  }
  return count;
}

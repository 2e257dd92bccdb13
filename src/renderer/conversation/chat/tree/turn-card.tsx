/*
 * Shows one turn of the conversation tree as a small card: the question first, then the replies
 * that hang under it. TurnCard looks the nodes up in the snapshot by id and gives each a length
 * limit. MessageBeginning then asks the host for the full content, and cuts what it shows to that
 * limit.
 */
import { shortened } from "@riziro/shared";
import type { BranchTreeNode, BranchTreeSnapshot } from "@riziro/shared/messages";
import { useCallback } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { spokenText } from "../../../timeline/one-line/message-preview";
import { useHostData } from "../../../lib/use-host-data";
import { MessageMarkdown } from "../../../timeline/markdown/message-markdown";
import type { ConversationTurn } from "./turns";

/** Enough to know a message again; whoever wants all of it switches there. */
const QUESTION_LENGTH = 120;
const REPLIES_LENGTH = 400;

interface TurnCardProps {
  conversationId: string;
  tree: BranchTreeSnapshot;
  turn: ConversationTurn;
}

/** What was asked and answered in a turn. */
export function TurnCard({ conversationId, tree, turn: { userId, descendantIds } }: TurnCardProps) {
  const heading = "mb-1 text-caption font-medium text-muted-foreground";
  // Replies share 400 characters, but none is given less than 120: two get 200 each, while four
  // would get 100 and so get 120. Without replies the division gives Infinity, which no message
  // receives.
  const share = Math.max(QUESTION_LENGTH, REPLIES_LENGTH / descendantIds.length);
  return (
    <div className="overflow-hidden mask-b-from-[calc(100%-(--spacing(3)))] p-3 [&_.riziro-reading]:text-control!">
      <h3 className={heading}>用户消息</h3>
      <MessageBeginning conversationId={conversationId} node={tree.nodes[userId]!} length={QUESTION_LENGTH} />
      {descendantIds.length > 0 && <h3 className={`mt-3 ${heading}`}>助手回复（{descendantIds.length} 条）</h3>}
      <div className="divide-y divide-border *:py-2 *:first:pt-0 *:last:pb-0">
        {descendantIds.map((id) => (
          <MessageBeginning key={id} conversationId={conversationId} node={tree.nodes[id]!} length={share} />
        ))}
      </div>
    </div>
  );
}

function MessageBeginning(props: { conversationId: string; node: BranchTreeNode; length: number }) {
  const { conversationId, node, length } = props;
  // The loader stays the same function until the conversation or the node changes, so a mere
  // render does not hand useHostData a new one.
  const load = useCallback(() => desktopAPI.getMessageContent(conversationId, node.id), [conversationId, node.id]);
  const { value, failure } = useHostData("节点预览", load);
  // The preview from the snapshot stands in as long as there is no loaded value.
  const text = spokenText({ role: node.role, content: value ?? node.preview }).trim();
  return (
    <div>
      {text ? (
        <MessageMarkdown>{shortened(text, length)}</MessageMarkdown>
      ) : (
        <p className="text-muted-foreground">(空消息)</p>
      )}
      {failure !== null && <p className="text-caption text-danger">{failure}</p>}
    </div>
  );
}

/*
 * Supplies a message search with the rows of one agent session. It starts from the messages
 * already in the store and fetches earlier stretches from the host when the search asks for them.
 * A stretch carries its own way back in `earlier`, so paging needs no shared cursor. Picking a hit
 * writes its id and the query to `revealRequestAtom`.
 */
import { textsIn } from "@riziro/shared";
import { isSaidByOthers, userMessageTitleText } from "@riziro/shared/transcripts";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { useStore } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { agentStateOf } from "../../state/agents";
import { revealRequestAtom } from "../../timeline";
import type { ListedMessage } from "../../timeline/one-line/message-line";
import { MessageSearch } from "../navigation/message-search";
import { STRETCH_LENGTH, type MessageStretch } from "../navigation/use-all-messages";

/** What the person and the agent have said to each other; the work in between is not searched. */
function listed(message: SDKMessage): ListedMessage[] {
  const { uuid: id } = message;
  const prompt = userMessageTitleText(message);
  // Tested before the type, so whatever yields a title text is listed under "user". Without a uuid
  // there would be nothing to jump to, and the message is dropped.
  if (id && prompt) return [{ id, role: "user", content: prompt, ...(isSaidByOthers(message) && { isRelayed: true }) }];
  if (!id || message.type !== "assistant" || message.parent_tool_use_id) return [];
  const { content: blocks, model } = message.message;
  const content = textsIn(blocks).join("\n");
  // A message whose blocks hold no text gives no row.
  return content ? [{ id, role: "assistant", content, model }] : [];
}

export function SessionSearch({ sessionId }: { sessionId: string }) {
  const store = useStore();
  const state = agentStateOf(sessionId);

  // The index tells whether anything lies further back: a stretch that starts at 120 offers a read
  // of what comes before 120, one that starts at 0 offers none.
  const stretchOf = (messages: readonly SDKMessage[], startIndex: number): MessageStretch => ({
    messages: messages.flatMap(listed).reverse(),
    earlier: startIndex > 0 ? () => readBefore(startIndex) : undefined,
  });
  async function readBefore(before: number): Promise<MessageStretch> {
    const page = await desktopAPI.getAgentSessionSDKMessages(sessionId, { tail: STRETCH_LENGTH, before });
    // A bare array comes without a start index. Passing 0 ends the paging there.
    return Array.isArray(page) ? stretchOf(page, 0) : stretchOf(page.messages, page.startIndex);
  }

  return (
    <MessageSearch
      scope="这个会话"
      loaded={() => stretchOf(store.get(state.messages), store.get(state.history)?.startIndex ?? 0)}
      onJump={(messageId, query) => store.set(revealRequestAtom, { messageId, query })}
    />
  );
}

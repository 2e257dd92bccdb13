/** Creates a chat (`<root> create <messages>`), or adds one message to it as the first thing it does (`<root> append`). */
import path from "node:path";
import { createConversationStore } from "@riziro/storage/conversations";
import { createLineLog } from "@riziro/storage/files";
import { layoutOf } from "@riziro/storage/root";
import type { ConversationMessage } from "@riziro/shared/conversations";

/**
 * The count is given for "create" alone.
 */
const [root = "", kind, count] = process.argv.slice(2);
const layout = layoutOf(root);
const store = createConversationStore({
  ...layout,
  deleteAttachment: () => {},
  deleteConversationAttachments: () => {},
});

if (kind === "create") {
  const { id } = store.createConversation();
  const messages = Array.from({ length: Number(count) }, (_, index) => messageOf(index));
  // All lines go into the log in one append, under the id that the store has just given, so
  // creating does not cost one store call per message.
  createLineLog(path.join(layout.conversationsDir, `${id}.jsonl`)).append(messages.map((each) => JSON.stringify(each)));
  store.setActivePath(
    id,
    messages.map((message) => message.id),
  );
  // The caller parses the last line of output as JSON. An empty list says that nothing was
  // measured.
  console.log("[]");
} else {
  const [conversation] = store.listConversations();
  // Finding the conversation is not part of the time.
  const startedAt = performance.now();
  store.appendBranchTail(conversation!.id, { role: "user", content: "还有一个问题" });
  console.log(JSON.stringify([performance.now() - startedAt]));
}

function messageOf(index: number): ConversationMessage {
  // The messages form one chain: message-1 has message-0 as its parent. With an even count the
  // last is the assistant's, so a user message can follow.
  const parentId = index === 0 ? null : `message-${index - 1}`;
  const content = `第 ${index} 条消息。`.repeat(20);
  return { id: `message-${index}`, parentId, role: index % 2 ? "assistant" : "user", createdAt: index, content };
}

import type { Channel, ConversationMessage, ConversationMeta } from "@riziro/shared/messages";
import { createStore } from "jotai";
import { expect, test, vi } from "vitest";
import { draftTrayOf } from "../../../attachments";
import { chatDraftsAtom, conversationsAtom } from "../../../state";
import { desktopChannelsAtom } from "../../../state/channels/channel-list";
import { clearContext } from "../context/context-dividers";
import { chatStateOf } from "../state/chat-state";
import { sendDraft } from "./send-draft";
import { askAgain } from "./send-message";

const sendMessage = vi.hoisted(() => vi.fn(async () => {}));
vi.mock("../../../lib/desktop-api", () => ({
  desktopAPI: {
    sendMessage,
    updateContextDividers: async () => {},
    getRecentMessages: async () => ({ messages: [], hasMore: false }),
    wantsEarlierDrafts: async () => false,
    readDraft: async () => null,
    onDraftsChanged: () => () => {},
  },
}));

function startConversation() {
  sendMessage.mockClear();
  const store = createStore();
  const models = [{ id: "m", name: "", enabled: true }];
  store.set(desktopChannelsAtom, [{ id: "c", provider: "openai", enabled: true, models } as never as Channel]);
  store.set(conversationsAtom, [{ id: "s", channelId: "c", modelId: "m" } as ConversationMeta]);
  return store;
}

test("a window that closes while a question waits for its files has it in its draft again, once", async () => {
  const store = startConversation();
  const arrival = Promise.withResolvers<boolean>();
  vi.spyOn(draftTrayOf("s"), "arrival").mockReturnValue(arrival.promise);

  const sending = sendDraft(store, "s", "看看这份报告");
  const draft = () => store.get(chatDraftsAtom).get("s");
  expect(draft()).toBeUndefined();
  window.dispatchEvent(new Event("riziro:closing", { cancelable: true }));
  expect(draft()).toBe("看看这份报告");

  // Something else has kept the window open.
  arrival.resolve(true);
  await sending;
  expect(draft()).toBe("看看这份报告");
  expect(sendMessage).not.toHaveBeenCalled();

  await sendDraft(store, "s", "再看看");
  expect(sendMessage).toHaveBeenCalledOnce();
});

test("a question that was too long with all before it goes alone once that is cleared", async () => {
  const store = startConversation();
  const message = (id: string, parentId: string | null, role: "user" | "assistant") =>
    ({ id, parentId, role, content: id === "failed" ? "" : id }) as ConversationMessage;
  const question = message("question", "reply", "user");
  const messages = [message("first", null, "user"), message("reply", "first", "assistant"), question];
  const branch = { messages: [...messages, message("failed", "question", "assistant")], hasMore: false, versions: {} };
  store.set(chatStateOf("s").branch, branch);
  await clearContext(store, "s");
  await askAgain(store, "s", question);
  // The last one on the branch counts, and "failed" is on another now.
  expect(sendMessage).toHaveBeenCalledWith(expect.objectContaining({ contextDividers: ["failed", "reply"] }));
});

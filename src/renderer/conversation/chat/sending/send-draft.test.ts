/*
 * Checks that a question held back by its files returns to the draft when the window closes, and
 * that it is neither doubled nor sent afterwards. The host is mocked, and a promise that the test
 * resolves itself stands for the arriving files.
 */
import type { Channel, ConversationMeta } from "@riziro/shared/messages";
import { createStore } from "jotai";
import { expect, test, vi } from "vitest";
import { draftTrayOf } from "../../../attachments";
import { chatDraftsAtom, conversationsAtom } from "../../../state";
import { desktopChannelsAtom } from "../../../state/channels/channel-list";
import { sendDraft } from "./send-draft";

/**
 * Vitest moves vi.mock above the imports, so its factory needs this function before an ordinary
 * const would be initialised.
 */
const sendMessage = vi.hoisted(() => vi.fn(async () => {}));
vi.mock("../../../lib/desktop-api", () => ({
  desktopAPI: {
    sendMessage,
    getRecentMessages: async () => ({ messages: [], hasMore: false }),
    wantsEarlierDrafts: async () => false,
    readDraft: async () => null,
    onDraftsChanged: () => () => {},
  },
}));

test("a window that closes while a question waits for its files has it in its draft again, once", async () => {
  const store = createStore();
  const models = [{ id: "m", name: "", enabled: true }];
  store.set(desktopChannelsAtom, [{ id: "c", provider: "openai", enabled: true, models } as never as Channel]);
  store.set(conversationsAtom, [{ id: "s", channelId: "c", modelId: "m" } as ConversationMeta]);
  const arrival = Promise.withResolvers<boolean>();
  vi.spyOn(draftTrayOf("s"), "arrival").mockReturnValue(arrival.promise);

  const sending = sendDraft(store, "s", "看看这份报告");
  const draft = () => store.get(chatDraftsAtom).get("s");
  expect(draft()).toBeUndefined();
  window.dispatchEvent(new Event("riziro:closing", { cancelable: true }));
  expect(draft()).toBe("看看这份报告");

  // Something else has kept the window open.
  arrival.resolve(true);
  // sendDraft gives the text back again on its way out; the unchanged draft shows that this second
  // return adds nothing.
  await sending;
  expect(draft()).toBe("看看这份报告");
  expect(sendMessage).not.toHaveBeenCalled();

  // The spy still returns the same promise, resolved by now, so this question goes straight on.
  await sendDraft(store, "s", "再看看");
  expect(sendMessage).toHaveBeenCalledOnce();
});

/*
 * Follows a question from sendDraft or askAgain until it is sent, held back or returned to the
 * draft. Most of the set-up is startConversation, which gives each test a fresh jotai store around
 * conversation "s"; the desktop API is mocked, and sendMessage records what would go out. The
 * tests with a Core mount useCoreRequests in a React root and drive it with fake timers. Atom
 * values belong to a store, but chatStateOf hands out one state per id for the whole module, so
 * plain fields such as settling outlive a test.
 */
import type { Channel, ChatToolInfo, ConversationMessage, ConversationMeta } from "@riziro/shared/messages";
import { initialPromptConfig } from "@riziro/shared/system-prompts";
import { createStore, Provider } from "jotai";
import { act, createElement } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { draftTrayOf } from "../../../attachments";
import { chatDraftsAtom, conversationsAtom, coreTargetStateAtom } from "../../../state";
import { desktopChannelsAtom } from "../../../state/channels/channel-list";
import { chatToolsAtom } from "../../../state/chat-tools";
import { storedPromptConfigAtom } from "../../../state/prompts/prompt-state";
import { isUserProfileReadAtom, userProfileAtom } from "../../../state/user-profile";
import { clearContext } from "../context/context-dividers";
import { promptChoiceOf } from "../prompts/prompt-choice";
import { chatStateOf } from "../state/chat-state";
import { useCoreRequests } from "./core-requests";
import { sendDraft } from "./send-draft";
import { askAgain } from "./send-message";

/**
 * The factory of vi.mock runs before the module's own constants are set, so the mock function has
 * to be hoisted along with it.
 */
const sendMessage = vi.hoisted(() => vi.fn(async () => {}));
vi.mock("../../../lib/desktop-api", () => ({
  desktopAPI: {
    sendMessage,
    // With the status below, a submission fails without telling whether the question arrived: the
    // call rejects, and a later look finds nothing.
    submitChatRequest: () => Promise.reject(new Error("Core 没有回答")),
    getChatRequestStatus: async () => ({ found: false }),
    updateContextDividers: async () => {},
    getRecentMessages: async () => ({ messages: [], hasMore: false }),
    wantsEarlierDrafts: async () => false,
    readDraft: async () => null,
    onDraftsChanged: () => () => {},
  },
}));

type Store = ReturnType<typeof createStore>;

const models = [{ id: "m", name: "", enabled: true }];
const translator = { id: "t", name: "译者", content: "译成英文", isBuiltin: false };
/**
 * Both enabled and available, so its id is expected in enabledToolIds of the message that goes
 * out.
 */
const search = { meta: { id: "web-search" }, enabled: true, available: true } as ChatToolInfo;

/** What the window reads from the host when it opens. */
const answers = {
  channels: (store: Store) =>
    store.set(desktopChannelsAtom, [{ id: "c", provider: "openai", enabled: true, models } as never as Channel]),
  prompts: (store: Store) =>
    store.set(storedPromptConfigAtom, { ...initialPromptConfig, prompts: [translator], defaultPromptId: "t" }),
  tools: (store: Store) => store.set(chatToolsAtom, [search]),
  // The value and the flag are separate atoms. The flag is the one that isAllReadAtom looks at, so
  // a name without it would still count as unread.
  profile(store: Store) {
    store.set(userProfileAtom, { userName: "小林", avatar: "" });
    store.set(isUserProfileReadAtom, true);
  },
};

/**
 * Fills the store with all the answers except `missing`, which a test can deliver later by calling
 * that entry of `answers` itself.
 */
function startConversation(missing?: keyof typeof answers) {
  // Forgets recorded calls but keeps the implementation, so counts such as toHaveBeenCalledOnce
  // start from zero in each test.
  sendMessage.mockClear();
  localStorage.clear();
  const store = createStore();
  for (const [name, arrive] of Object.entries(answers)) if (name !== missing) arrive(store);
  store.set(conversationsAtom, [{ id: "s", channelId: "c", modelId: "m" } as ConversationMeta]);
  return store;
}

test.each(["channels", "prompts", "tools", "profile"] as const)(
  "a question that is sent before the window has its %s waits for them, and goes once",
  async (missing) => {
    const store = startConversation(missing);
    // An empty branch counts as read; null would mean that it has not been read yet.
    store.set(chatStateOf("s").branch, { messages: [], hasMore: false, versions: {} });
    const question = { id: "q", parentId: null, role: "user", content: "早" } as ConversationMessage;
    // All three start without an await between them, so they wait together and compete for the one
    // send.
    const sending = [sendDraft(store, "s", "你好"), sendDraft(store, "s", "在吗"), askAgain(store, "s", question)];
    // Gives a premature send 20 ms to show itself. Without the timeout, three sends that rightly
    // wait would block the test here forever.
    await Promise.race([Promise.all(sending), new Promise((resolve) => setTimeout(resolve, 20))]);
    expect(sendMessage).not.toHaveBeenCalled();

    answers[missing](store);
    await Promise.all(sending);
    expect(sendMessage).toHaveBeenCalledOnce();
    // The system message is the default prompt's content, a blank line and the user's name, so
    // this one call proves that prompts, tools, profile and channel had all arrived.
    expect(sendMessage).toHaveBeenCalledWith(
      expect.objectContaining({
        channelId: "c",
        systemMessage: "译成英文\n\n用户名：小林",
        enabledToolIds: ["web-search"],
      }),
    );
    // The default prompt has become the conversation's own choice by being sent with it.
    expect(store.get(promptChoiceOf("s"))).toBe("t");
    // Whoever was not first has lost nothing.
    const asked = (sendMessage.mock.calls as unknown as [{ userMessage: string }][])[0]![0].userMessage;
    // Which of the three wins is left open, so draft and sent text are searched together. If "你好"
    // went out, "在吗" must be in the draft; if the repeated question went out, both must be there.
    const kept = [store.get(chatDraftsAtom).get("s") ?? "", asked].join("\n\n");
    for (const text of ["你好", "在吗"]) expect(kept).toContain(text);
  },
);

test("a window that closes while a question waits for its files has it in its draft again, once", async () => {
  const store = startConversation();
  const arrival = Promise.withResolvers<boolean>();
  // Holds the files back until the test resolves the promise, which keeps sendDraft waiting at a
  // known point.
  vi.spyOn(draftTrayOf("s"), "arrival").mockReturnValue(arrival.promise);

  const sending = sendDraft(store, "s", "看看这份报告");
  const draft = () => store.get(chatDraftsAtom).get("s");
  expect(draft()).toBeUndefined();
  // Listeners run synchronously inside dispatchEvent, so the draft can be checked on the next line
  // without waiting.
  window.dispatchEvent(new Event("riziro:closing", { cancelable: true }));
  expect(draft()).toBe("看看这份报告");

  // Something else has kept the window open.
  arrival.resolve(true);
  // The files arrive after the text went back. The waiting send must then give up: sending would
  // ask a question that also stands in the draft, and restoring again would double the text, which
  // the exact comparison catches.
  await sending;
  expect(draft()).toBe("看看这份报告");
  expect(sendMessage).not.toHaveBeenCalled();

  // The spy still returns the same promise, now resolved, so a new question passes straight
  // through. The earlier return to the draft must not block it.
  await sendDraft(store, "s", "再看看");
  expect(sendMessage).toHaveBeenCalledOnce();
});

test("a question that was too long with all before it goes alone once that is cleared", async () => {
  const store = startConversation();
  const message = (id: string, parentId: string | null, role: "user" | "assistant") =>
    ({ id, parentId, role, content: id === "failed" ? "" : id }) as ConversationMessage;
  const question = message("question", "reply", "user");
  const messages = [message("first", null, "user"), message("reply", "first", "assistant"), question];
  // The branch is first, reply, question, failed, each under the one before, with the empty failed
  // answer at its end.
  const branch = { messages: [...messages, message("failed", "question", "assistant")], hasMore: false, versions: {} };
  store.set(chatStateOf("s").branch, branch);
  await clearContext(store, "s");
  // Clearing put the divider at "failed", the end of the branch. Asking again leaves that answer
  // behind, so a divider is needed at "reply" too, the message just before the question.
  await askAgain(store, "s", question);
  // The last one on the branch counts, and "failed" is on another now.
  expect(sendMessage).toHaveBeenCalledWith(expect.objectContaining({ contextDividers: ["failed", "reply"] }));
});

/** A window that shows the conversation, which lies with a Core. */
async function openWindow() {
  // React expects this flag wherever act is used, and warns without it.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const store = startConversation();
  const capabilities = ["chat.requests.v1"];
  const target = { id: "far", kind: "remote", status: "connected", coreId: "far", capabilities };
  store.set(coreTargetStateAtom, { currentId: "far", generation: 1, targets: [target] } as never);
  store.set(chatStateOf("s").branch, { messages: [], hasMore: false, versions: {} });
  // A component only to give the hook a place to run; `void` makes it render nothing.
  const View = () => void useCoreRequests("s");
  const root = createRoot(document.createElement("div"));
  await act(async () => root.render(createElement(Provider, { store }, createElement(View))));
  // Registered at once, so the hook is unmounted even when an expectation fails.
  onTestFinished(() => act(async () => root.unmount()));
  return {
    store,
    ask: (question: string) => act(() => sendDraft(store, "s", question)),
    shown: () => store.get(chatStateOf("s").branch)?.messages.map(({ content }) => content),
    draft: () => store.get(chatDraftsAtom).get("s"),
  };
}

test("a question that a slow Core does not know yet returns to the draft only when it can no longer arrive", async () => {
  // Comes before openWindow, so that timers set while the window opens are fake as well.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { store, ask, shown, draft } = await openWindow();
  await ask("在吗");
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  // After 10 s the submission has failed and the Core knows nothing, yet the question stays on the
  // screen: it could still be on its way, and a copy in the draft could be asked twice.
  expect([shown(), draft()]).toEqual([["在吗"], undefined]);
  expect(store.get(chatStateOf("s").isReplying)).toBe(false);
  await act(() => vi.advanceTimersByTimeAsync(60_000));
  // At 70 s in all it has moved from the branch to the draft, never standing in both.
  expect([shown(), draft()]).toEqual([[], "在吗"]);
});

test("with two windows on one conversation, a lost question returns to the draft once", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Both windows open before either asks, because openWindow empties localStorage and would wipe
  // whatever the first had kept there.
  const [one, other] = [await openWindow(), await openWindow()];
  await one.ask("在吗");
  // This window knows now of both.
  await other.ask("忙吗");
  await act(() => vi.advanceTimersByTimeAsync(90_000));
  // Which window gets which question back does not matter. Both drafts are split into words and
  // compared as one sorted list, so a question restored by both windows would appear twice and
  // fail.
  const drafts = [one, other].flatMap(({ draft }) => draft()?.split(/\s+/) ?? []);
  expect(drafts.sort()).toEqual(["在吗", "忙吗"]);
});

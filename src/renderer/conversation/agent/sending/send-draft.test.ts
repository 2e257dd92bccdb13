/*
 * Checks where messages and their files end up when sending is held up or broken off by a closing
 * window, a stop, a failed attachment or an open question. The tests call sendDraft against a
 * faked desktop API whose promises they settle by hand, which holds a send at a chosen step. They
 * then compare host.sent, what reached the host or its queue, with draft(), what lies in the
 * composer. Session "s" starts out with a usable model and one file in its tray.
 */
import type { AgentGoal } from "@riziro/shared/goals";
import type { AgentSendRequest, Channel } from "@riziro/shared/messages";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import type { AgentMessage } from "@riziro/shared/waiting-messages";
import { createStore } from "jotai";
import { beforeEach, expect, test, vi } from "vitest";
import { entryOf } from "../../../attachments";
import { agentDraftsAtom, agentSessionsAtom, agentStateOf } from "../../../state/agents";
import { desktopChannelsAtom } from "../../../state/channels/channel-list";
import { goalDialogsOf } from "../goal/goal-dialogs";
import { agentTrayOf } from "./agent-message";
import { sendDraft } from "./send-draft";
import { stopAgentRun } from "./stop-run";

/**
 * Hoisted because vitest moves vi.mock above the imports, and its factory needs this object. The
 * functions read host.placed, host.sent and host.taken when called, so they see the values that
 * beforeEach puts in.
 */
const host = vi.hoisted(() => ({
  placed: Promise.withResolvers<{ filename: string; path: string }[]>(),
  placeFiles: vi.fn(() => host.placed.promise),
  getGoal: vi.fn(async (): Promise<Partial<AgentGoal> | null> => null),
  startGoal: vi.fn(async () => {}),
  sent: [] as string[],
  taken: Promise.resolve(),
  // Records the message before waiting, so a test can see it as handed over while the host has not
  // yet accepted it.
  sendAgentMessage: async ({ userMessage }: AgentSendRequest) => {
    host.sent.push(userMessage);
    await host.taken;
  },
  stopAgent: async () => "stopped",
  // The prefix tells a queued message from one that began a turn.
  addWaitingMessage: async (_: string, { text }: AgentMessage) => void host.sent.push(`排队：${text}`),
}));
vi.mock("../../../lib/desktop-api", () => ({
  desktopAPI: {
    ...host,
    composer: { agent: {} },
    wantsEarlierDrafts: async () => false,
    readDraft: async () => null,
    writeDrafts: async () => {},
    writeDraftsSync: () => true,
    onDraftsChanged: () => () => {},
    onDraftsReceived: () => () => {},
  },
}));

let store: ReturnType<typeof createStore>;
beforeEach(() => {
  vi.clearAllMocks();
  // Changes the object in place: the mocked API has copied the functions, and these still refer to
  // this same host.
  Object.assign(host, { placed: Promise.withResolvers(), sent: [], taken: Promise.resolve() });
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.stubGlobal("indexedDB", { databases: async () => [] });
  store = createStore();
  const models = [{ id: "m", name: "", enabled: true }];
  store.set(desktopChannelsAtom, [
    { id: "c", provider: "anthropic-compatible", enabled: true, models } as never as Channel,
  ]);
  store.set(agentSessionsAtom, [{ id: "s", agentRuntime: "pi", channelId: "c", modelId: "m" } as AgentSessionRecord]);
  const file = { id: "f", filename: "报告.pdf", mediaType: "application/pdf", localPath: "held:s/f", size: 1 };
  // Replaces the entries instead of adding to them, since the tray is not looked up through the
  // store and may hold what an earlier test left.
  agentTrayOf("s").update(() => [entryOf(file)]);
});

/**
 * The text is undefined when the session has no draft, which differs from an empty one.
 */
const draft = () => [
  store.get(agentDraftsAtom).get("s"),
  agentTrayOf("s")
    .entries()
    .map(({ filename }) => filename),
];
const placed = [{ filename: "报告.pdf", path: "/报告.pdf" }];

test.each(["看看这份报告", "/goal 看看这份报告"])(
  "a window that closes while the files of “%s” are on their way has it in its draft again with what follows, once",
  async (text) => {
    // The first call takes the file from the tray before it first waits, so the second has none
    // and stands in line behind it.
    const sending = [sendDraft(store, "s", text), sendDraft(store, "s", "再发给客户")];
    await vi.waitFor(() => expect(host.placeFiles).toHaveBeenCalled());
    expect(draft()).toEqual([undefined, []]);
    window.dispatchEvent(new Event("riziro:closing", { cancelable: true }));
    const returned = [`${text}\n\n再发给客户`, ["报告.pdf"]];
    expect(draft()).toEqual(returned);

    // Something else has kept the window open.
    host.placed.resolve(placed);
    // Once placing succeeds after all, both sends run to their end; they must neither reach the
    // host nor put their text back a second time.
    await Promise.all(sending);
    expect(draft()).toEqual(returned);
    expect([host.sent, host.startGoal.mock.calls]).toEqual([[], []]);
  },
);

// The second column is what the host receives: the goal commands send it nothing, while the
// compaction goes out as a message.
test.each([
  ["/goal status", []],
  ["/goal", []],
  ["/compact", ["/compact"]],
])("“%s” leaves the files that wait beside it", async (text, sent) => {
  await sendDraft(store, "s", text);
  expect([draft()[1], host.sent, host.placeFiles.mock.calls]).toEqual([["报告.pdf"], sent, []]);
});

test("a goal is in its draft again when the window closes over the question whether it replaces another", async () => {
  // Without a file nothing has to be placed, so the command gets straight to the question.
  agentTrayOf("s").update(() => []);
  host.getGoal.mockResolvedValueOnce({ id: "g", status: "paused" });
  // Not awaited, because the test acts while the question is still open.
  void sendDraft(store, "s", "/goal 整理全部合同");
  await vi.waitFor(() => expect(store.get(goalDialogsOf("s").replacement)).not.toBeNull());
  window.dispatchEvent(new Event("riziro:closing", { cancelable: true }));
  expect(store.get(agentDraftsAtom).get("s")).toBe("/goal 整理全部合同");
});

test("what is written while a message's files are attached and placed comes behind it", async () => {
  const arrival = Promise.withResolvers<boolean>();
  // Makes both sends wait for attachments first; restoring it later lets the third join the line
  // directly.
  const attaching = vi.spyOn(agentTrayOf("s"), "arrival").mockReturnValue(arrival.promise);
  const sending = ["整理成表", "发给客户"].map((text) => sendDraft(store, "s", text));
  arrival.resolve(true);
  await vi.waitFor(() => expect(host.placeFiles).toHaveBeenCalled());
  attaching.mockRestore();
  sending.push(sendDraft(store, "s", "再归档"));
  // Gives a message that wrongly overtakes the files time to show up.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(host.sent).toEqual([]);
  host.placed.resolve(placed);
  await Promise.all(sending);
  // The first begins the turn and carries the file's path; the other two find that turn running
  // and are queued in the order of writing.
  expect(host.sent).toEqual([expect.stringContaining("/报告.pdf"), "排队：发给客户", "排队：再归档"]);
});

test("a message that is stopped while its files are on their way is back at once with what follows, and does not go", async () => {
  const sending = ["整理成表", "发给客户", "再归档"].map((text) => sendDraft(store, "s", text));
  await vi.waitFor(() => expect(host.placeFiles).toHaveBeenCalled());
  await stopAgentRun(store, "s");
  // The files are still not placed here, so these sends can end only through the stop.
  await Promise.all(sending);
  expect(draft()).toEqual(["整理成表\n\n发给客户\n\n再归档", ["报告.pdf"]]);
  expect(store.get(agentStateOf("s").isBusy)).toBe(false);
  host.placed.resolve(placed);
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(host.sent).toEqual([]);
});

test("a stop while the agent is being given a message returns what was written behind it, and not what comes later", async () => {
  const taken = Promise.withResolvers<void>();
  host.taken = taken.promise;
  host.placed.resolve(placed);
  const sending = ["整理成表", "发给客户", "再归档"].map((text) => sendDraft(store, "s", text));
  await vi.waitFor(() => expect(host.sent).toHaveLength(1));
  // Ties the fourth message's attachments to the same promise, so it is still attaching when the
  // stop comes. It is younger than those in line and returns behind them.
  const attaching = vi.spyOn(agentTrayOf("s"), "arrival").mockReturnValue(taken.promise.then(() => true));
  sending.push(sendDraft(store, "s", "附上发票"));
  attaching.mockRestore();
  await stopAgentRun(store, "s");
  expect(draft()).toEqual(["发给客户\n\n再归档\n\n附上发票", []]);
  // Written after the stop, while the first message still heads the line: it waits for that one
  // and then goes.
  sending.push(sendDraft(store, "s", "先别发"));
  // This also reports the fourth message's attachments as arrived, yet it must stay in the draft,
  // having been returned already.
  taken.resolve();
  await Promise.all(sending);
  expect(host.sent.slice(1)).toEqual([expect.stringContaining("先别发")]);
  expect(draft()).toEqual(["发给客户\n\n再归档\n\n附上发票", []]);
});

test("what waits for files that cannot be attached returns in its order", async () => {
  const attaching = vi.spyOn(agentTrayOf("s"), "arrival").mockReturnValue(Promise.resolve(false));
  await Promise.all(["整理成表", "发给客户"].map((text) => sendDraft(store, "s", text)));
  attaching.mockRestore();
  // The first failure returns both texts, the younger one first, as each is put in front of the
  // last. The file never left the tray, since entries are taken only after arrival.
  expect(draft()).toEqual(["整理成表\n\n发给客户", ["报告.pdf"]]);
});

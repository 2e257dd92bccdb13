import type { AgentGoal } from "@riziro/shared/goals";
import type { Channel } from "@riziro/shared/messages";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import type { AgentMessage } from "@riziro/shared/waiting-messages";
import { createStore } from "jotai";
import { beforeEach, expect, test, vi } from "vitest";
import { entryOf } from "../../../attachments";
import { agentDraftsAtom, agentSessionsAtom } from "../../../state/agents";
import { desktopChannelsAtom } from "../../../state/channels/channel-list";
import { goalDialogsOf } from "../goal/goal-dialogs";
import { agentTrayOf } from "./agent-message";
import { sendDraft } from "./send-draft";

const host = vi.hoisted(() => ({
  placed: Promise.withResolvers<{ filename: string; path: string }[]>(),
  placeFiles: vi.fn(() => host.placed.promise),
  getGoal: vi.fn(async (): Promise<Partial<AgentGoal> | null> => null),
  startGoal: vi.fn(async () => {}),
  sendAgentMessage: vi.fn(async () => {}),
  addWaitingMessage: vi.fn((_sessionId: string, _message: AgentMessage) => new Promise(() => {})),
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
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.stubGlobal("indexedDB", { databases: async () => [] });
  store = createStore();
  const models = [{ id: "m", name: "", enabled: true }];
  store.set(desktopChannelsAtom, [
    { id: "c", provider: "anthropic-compatible", enabled: true, models } as never as Channel,
  ]);
  store.set(agentSessionsAtom, [{ id: "s", agentRuntime: "pi", channelId: "c", modelId: "m" } as AgentSessionRecord]);
  const file = { id: "f", filename: "报告.pdf", mediaType: "application/pdf", localPath: "held:s/f", size: 1 };
  agentTrayOf("s").update(() => [entryOf(file)]);
});

test("a window that closes while a goal's files are on their way has the goal in its draft again, once", async () => {
  const sending = sendDraft(store, "s", "/goal 看看这份报告");
  await vi.waitFor(() => expect(host.placeFiles).toHaveBeenCalled());
  const draft = () => [
    store.get(agentDraftsAtom).get("s"),
    agentTrayOf("s")
      .entries()
      .map(({ filename }) => filename),
  ];
  expect(draft()).toEqual([undefined, []]);
  window.dispatchEvent(new Event("riziro:closing", { cancelable: true }));
  expect(draft()).toEqual(["/goal 看看这份报告", ["报告.pdf"]]);

  // Something else has kept the window open.
  host.placed.resolve([{ filename: "报告.pdf", path: "/报告.pdf" }]);
  await sending;
  expect(draft()).toEqual(["/goal 看看这份报告", ["报告.pdf"]]);
  expect(host.startGoal).not.toHaveBeenCalled();
});

test("a goal is in its draft again when the window closes over the question whether it replaces another", async () => {
  agentTrayOf("s").update(() => []);
  host.getGoal.mockResolvedValueOnce({ id: "g", status: "paused" });
  void sendDraft(store, "s", "/goal 整理全部合同");
  await vi.waitFor(() => expect(store.get(goalDialogsOf("s").replacement)).not.toBeNull());
  window.dispatchEvent(new Event("riziro:closing", { cancelable: true }));
  expect(store.get(agentDraftsAtom).get("s")).toBe("/goal 整理全部合同");
});

test("what is written while a message's files are on their way waits behind it with the host", async () => {
  void sendDraft(store, "s", "把报价整理成表");
  await vi.waitFor(() => expect(host.addWaitingMessage).toHaveBeenCalledOnce());
  void sendDraft(store, "s", "整理完发给客户");
  expect(host.addWaitingMessage.mock.calls.map(([, { text }]) => text)).toEqual(["把报价整理成表", "整理完发给客户"]);
  expect(host.sendAgentMessage).not.toHaveBeenCalled();
});

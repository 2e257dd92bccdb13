import type { Channel } from "@riziro/shared/messages";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { createStore } from "jotai";
import { expect, test, vi } from "vitest";
import { entryOf } from "../../../attachments";
import { agentDraftsAtom, agentSessionsAtom, agentStateOf } from "../../../state/agents";
import { desktopChannelsAtom } from "../../../state/channels/channel-list";
import { agentTrayOf } from "./agent-message";
import { sendDraft } from "./send-draft";

const host = vi.hoisted(() => ({
  placed: Promise.withResolvers<{ filename: string; path: string }[]>(),
  sendAgentMessage: vi.fn(async () => {}),
}));
vi.mock("../../../lib/desktop-api", () => ({
  desktopAPI: {
    placeFiles: () => host.placed.promise,
    sendAgentMessage: host.sendAgentMessage,
    wantsEarlierDrafts: async () => false,
    readDraft: async () => null,
    writeDrafts: async () => {},
    writeDraftsSync: () => true,
    onDraftsChanged: () => () => {},
    onDraftsReceived: () => () => {},
  },
}));

test("a window that closes while a message's files are on their way has the message in its draft again, once", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.stubGlobal("indexedDB", { databases: async () => [] });
  const store = createStore();
  const models = [{ id: "m", name: "", enabled: true }];
  store.set(desktopChannelsAtom, [
    { id: "c", provider: "anthropic-compatible", enabled: true, models } as never as Channel,
  ]);
  store.set(agentSessionsAtom, [{ id: "s", agentRuntime: "pi", channelId: "c", modelId: "m" } as AgentSessionRecord]);
  const file = { id: "f", filename: "报告.pdf", mediaType: "application/pdf", localPath: "held:s/f", size: 1 };
  agentTrayOf("s").update(() => [entryOf(file)]);

  const sending = sendDraft(store, "s", "看看这份报告");
  await vi.waitFor(() => expect(store.get(agentStateOf("s").isBusy)).toBe(true));
  const draft = () => [
    store.get(agentDraftsAtom).get("s"),
    agentTrayOf("s")
      .entries()
      .map(({ filename }) => filename),
  ];
  expect(draft()).toEqual([undefined, []]);
  window.dispatchEvent(new Event("riziro:closing", { cancelable: true }));
  expect(draft()).toEqual(["看看这份报告", ["报告.pdf"]]);

  // Something else has kept the window open.
  host.placed.resolve([{ filename: "报告.pdf", path: "/报告.pdf" }]);
  await sending;
  expect(draft()).toEqual(["看看这份报告", ["报告.pdf"]]);
  expect(host.sendAgentMessage).not.toHaveBeenCalled();
});

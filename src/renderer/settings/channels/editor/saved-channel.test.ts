/*
 * Runs the editor of a saved channel against a mocked desktop API and a fresh jotai store. The
 * tests drive it as a form would, by typing, choosing and leaving fields, then compare what
 * reached updateChannel with what the form still holds. They cover autosave, merging with changes
 * from elsewhere, holding and discarding, failed saves, window closing and connection tests.
 * Editors listen on the shared window, so a test ends its editor before the next one opens
 * another.
 */
import type { Channel, DesktopApi } from "@riziro/shared/messages";
import { createStore } from "jotai";
import { beforeEach, expect, test, vi } from "vitest";
import { desktopChannelsAtom } from "../../../state/channels/channel-list";
import { isAtRisk } from "./editor-state";
import { createSavedChannelEditor } from "./saved-channel";

/**
 * vi.mock is lifted above the imports, so the object its factory returns has to be lifted with
 * vi.hoisted as well.
 */
const host = vi.hoisted(() => ({
  updateChannel: vi.fn<DesktopApi["updateChannel"]>(),
  testChannelDirect: vi.fn<DesktopApi["testChannelDirect"]>(),
  fetchModels: vi.fn<DesktopApi["fetchModels"]>(),
  cancelChannelRequest: vi.fn<DesktopApi["cancelChannelRequest"]>(async () => {}),
  getSettings: vi.fn(async () => ({})),
  updateSettings: vi.fn(async () => ({})),
}));
vi.mock("../../../lib/desktop-api", () => ({ desktopAPI: host }));

const channel: Channel = {
  id: "c1",
  name: "DeepSeek",
  provider: "deepseek",
  baseUrl: "https://api.deepseek.com",
  apiKey: "",
  hasApiKey: true,
  models: [{ id: "deepseek-chat", name: "deepseek-chat", enabled: true, source: "fetched" }],
  enabled: true,
  createdAt: 1,
  updatedAt: 1,
  agentRuntimes: ["claude", "pi"],
};

function open() {
  const store = createStore();
  store.set(desktopChannelsAtom, [channel]);
  const editor = createSavedChannelEditor(store, channel);
  // Keeps the second argument of the update calls, the changes alone; the channel's id is dropped.
  const sent = () => host.updateChannel.mock.calls.map(([, changes]) => changes);
  return { store, editor, sent, isAtRisk: () => isAtRisk(editor.read()) };
}

beforeEach(() => {
  vi.clearAllMocks();
  // Answers without the key it was sent, so the returned channel has an empty apiKey. updatedAt
  // stays 1, which keeps the list's copy from counting as newer than what the editor has adopted.
  host.updateChannel.mockImplementation(async (_, { apiKey: _key, ...changes }) => ({ ...channel, ...changes }));
  host.testChannelDirect.mockResolvedValue({ success: true, message: "好" });
  host.fetchModels.mockResolvedValue({ success: true, message: "", models: [] });
});

test("text is saved when its field is left, and a key leaves the page with it", async () => {
  const { store, editor, sent, isAtRisk } = open();
  editor.type("apiKey", "sk-ne");
  editor.choose({ enabled: false });
  // The choice is saved at once, while the unfinished "sk-ne" stays behind and keeps the editor at
  // risk.
  await vi.waitFor(() => expect(sent()).toEqual([{ enabled: false }]));
  expect(isAtRisk()).toBe(true);

  editor.type("apiKey", "Bearer sk-new");
  editor.leaveField();
  // Checked before the host has answered: once the field is left, the key is on its way and no
  // longer counts as at risk. The "Bearer " prefix is cut off before sending.
  expect(isAtRisk()).toBe(false);
  await vi.waitFor(() => expect(sent()).toEqual([{ enabled: false }, { apiKey: "sk-new" }]));
  // The form still held the key that was sent, so the host's empty one replaces it.
  await vi.waitFor(() => expect(editor.read().values.apiKey).toBe(""));

  editor.type("name", "工作");
  editor.leaveField();
  await vi.waitFor(() => expect(store.get(desktopChannelsAtom)![0]!.name).toBe("工作"));
  expect(sent().at(-1)).toEqual({ name: "工作" });
  editor.end();
});

test("the agents' endpoint that the form shows stays when the channel moves", async () => {
  const { editor, sent } = open();
  const agentBaseUrl = "https://agents.example.com";
  editor.choose({ agentBaseUrl });
  await editor.flush();
  // Only the address is chosen here, yet the save carries agentBaseUrl again although its value
  // has not changed.
  editor.choose({ baseUrl: "https://gateway.example.com" });
  await editor.flush();
  expect(sent()).toEqual([{ agentBaseUrl }, { baseUrl: "https://gateway.example.com", agentBaseUrl }]);
  editor.end();
});

test("what another window has changed is followed, and never written back", async () => {
  const { store, editor, sent } = open();
  const model = (id: string, enabled = true) => ({ id, name: id, enabled });
  // Sets the list as another window would, with a higher updatedAt, without which the editor would
  // ignore it.
  const elsewhere = (updatedAt: number, models: Channel["models"]) =>
    store.set(desktopChannelsAtom, [{ ...channel, updatedAt, name: "家里", models }]);
  const known = channel.models[0]!;

  elsewhere(2, [known, model("new")]);
  expect(editor.read().values).toMatchObject({ name: "家里", models: [known, model("new")] });
  editor.choose({ models: [model("mine"), { ...known, enabled: false }, model("new")] });
  // Before the host has answered.
  elsewhere(3, [known, model("newest")]);
  editor.choose({ enabled: false });
  await editor.flush();
  // Three-way merge: "mine" and the disabled model are the user's and stay, "new" was removed
  // elsewhere and goes, "newest" was added there and comes in. The name from elsewhere is not
  // among the changes, since the user never touched it.
  expect(sent().at(-1)).toEqual({
    models: [model("mine"), { ...known, enabled: false }, model("newest")],
    enabled: false,
  });
  editor.end();
});

test("nothing is saved while its user is asked about it, and what they give up never is", async () => {
  const { editor, sent, isAtRisk } = open();
  editor.type("apiKey", "sk-wrong");
  editor.hold(true);
  editor.leaveField();
  editor.choose({ enabled: false });
  expect([sent(), isAtRisk()]).toEqual([[], true]);
  // Discarding comes before the release, because hold(false) starts a save of whatever the form
  // still holds.
  editor.discard();
  editor.hold(false);
  expect([sent(), isAtRisk()]).toEqual([[], false]);

  editor.type("apiKey", "sk-new");
  editor.hold(true);
  editor.leaveField();
  // flush lifts the hold by itself and takes the typed text along, though leaveField did nothing
  // while held.
  expect(await editor.flush()).toBe(true);
  expect(sent()).toEqual([{ apiKey: "sk-new" }]);
  editor.end();
});

test("what breaks the rules waits, and its user decides", async () => {
  const { editor, sent, isAtRisk } = open();
  editor.type("baseUrl", "ftp://api.deepseek.com");
  editor.leaveField();
  expect(await editor.flush()).toBe(false);
  expect(isAtRisk()).toBe(true);

  editor.discard();
  expect(editor.read().values.baseUrl).toBe(channel.baseUrl);
  expect(isAtRisk()).toBe(false);
  // With the saved values back there is nothing to send, which counts as success.
  expect(await editor.flush()).toBe(true);

  editor.chooseProvider("zhipu");
  expect(await editor.flush()).toBe(false);
  // Covers the whole test: neither the refused address nor the new provider reached the host.
  expect(sent()).toEqual([]);
  editor.end();
});

test("a save that fails keeps the changes for the next one", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { editor, isAtRisk } = open();
  // Rejects one call only; the flush below meets the normal answer again and sends the kept
  // change.
  host.updateChannel.mockRejectedValueOnce(new Error("磁盘已满"));
  editor.choose({ enabled: false });
  await vi.waitFor(() => expect(editor.read().save.error).toBe("磁盘已满"));
  expect(isAtRisk()).toBe(true);
  expect(await editor.flush()).toBe(true);
  expect(isAtRisk()).toBe(false);
  editor.end();
});

// Not async on purpose: the update must have been called by the time dispatchEvent returns. The
// key's field was never left, so closing also takes text that autosave would still wait for. After
// end the listener is gone and the count stays at 1.
test("what was typed last is sent while the window closes", () => {
  const { editor, sent } = open();
  editor.type("apiKey", "sk-new");
  window.dispatchEvent(new Event("riziro:closing"));
  expect(sent()).toEqual([{ apiKey: "sk-new" }]);
  editor.end();
  window.dispatchEvent(new Event("riziro:closing"));
  expect(sent()).toHaveLength(1);
});

test("a test goes by the channel's id, each engine its own way, after everything has been saved", async () => {
  const { editor } = open();
  editor.type("baseUrl", "https://gateway.example.com");
  editor.leaveField();
  await editor.test();
  // invocationCallOrder counts across all mocks, so this proves that the update was called before
  // the first probe.
  expect(host.updateChannel.mock.invocationCallOrder[0]).toBeLessThan(
    host.testChannelDirect.mock.invocationCallOrder[0]!,
  );
  // The key is empty because the form no longer has it after saving; channelId tells the host
  // which channel is meant. Away from DeepSeek's own address two probes are enough, Pi and Chat
  // sharing one.
  expect(host.testChannelDirect.mock.calls.map(([probe]) => probe)).toMatchObject([
    {
      channelId: "c1",
      apiKey: "",
      runtime: "claude",
      baseUrl: "https://gateway.example.com",
      modelId: "deepseek-chat",
    },
    { channelId: "c1", apiKey: "", runtime: "pi" },
  ]);
  expect(editor.read().test.result).toEqual({
    success: true,
    cancelled: false,
    message: "Claude：好；Pi / Chat：好",
  });

  host.testChannelDirect.mockResolvedValue({ success: false, message: "API Key 无效" });
  await editor.test();
  // Both probes fail with the same words, which are then told once and without engine names.
  expect(editor.read().test.result).toMatchObject({ success: false, message: "API Key 无效" });
  editor.end();
});

test("an edit of what is tested drops the test that runs, and its requests", async () => {
  const { editor } = open();
  // These promises never settle, so the test is still running when the edits arrive.
  host.testChannelDirect.mockImplementation(() => new Promise(() => {}));
  void editor.test();
  await vi.waitFor(() => expect(host.testChannelDirect).toHaveBeenCalledTimes(3));
  // At DeepSeek's own address agents go another way than Chat.
  expect(host.testChannelDirect.mock.calls.map(([{ runtime }]) => runtime)).toEqual(["claude", "pi", undefined]);
  editor.type("name", "x");
  // The name has no part in a test, so changing it leaves the run alone; the key does, and
  // changing it drops the run and cancels its three requests by their ids.
  expect(editor.read().test.isRunning).toBe(true);
  editor.type("apiKey", "sk-2");
  expect(editor.read().test).toEqual({ isRunning: false, result: null });
  expect(host.cancelChannelRequest.mock.calls.flat()).toEqual(
    host.testChannelDirect.mock.calls.map(([{ requestId }]) => requestId),
  );
  editor.end();
});

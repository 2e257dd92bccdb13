/*
 * Checks the editor of a new channel against a fake desktop API, so no request reaches a provider.
 * Each test makes its own editor on its own store, fills it in through the editor's methods, and
 * then looks at its state or at the calls that the fake has recorded. The cases are creating only
 * once, refusing while something is missing, keeping a test's answer apart from the model list,
 * and dropping an answer that comes too late.
 */
import type { Channel, DesktopApi } from "@riziro/shared/messages";
import { createStore } from "jotai";
import { beforeEach, expect, test, vi } from "vitest";
import { createNewChannelEditor } from "./new-channel";

/**
 * `vi.mock` is moved above the imports, so the object that its factory returns has to be hoisted
 * as well.
 */
const host = vi.hoisted(() => ({
  createChannel: vi.fn<DesktopApi["createChannel"]>(),
  fetchModels: vi.fn<DesktopApi["fetchModels"]>(),
  testChannelDirect: vi.fn(async () => ({ success: true, message: "好" })),
  cancelChannelRequest: vi.fn<DesktopApi["cancelChannelRequest"]>(async () => {}),
  getSettings: vi.fn(async () => ({})),
  updateSettings: vi.fn<DesktopApi["updateSettings"]>(),
}));
vi.mock("../../../lib/desktop-api", () => ({ desktopAPI: host }));

beforeEach(() => {
  // This forgets recorded calls but keeps implementations, so the two below are set anew: one test
  // makes `fetchModels` fail until it is set again.
  vi.clearAllMocks();
  host.createChannel.mockImplementation(async (input) => ({ ...input, id: "c1", apiKey: "" }) as unknown as Channel);
  host.fetchModels.mockResolvedValue({ success: true, message: "", models: [{ id: "a", name: "A" }] });
});

test("a provider and a key are enough for a channel, which is created once", async () => {
  const editor = createNewChannelEditor(createStore(), "deepseek");
  // The line break must be gone by the time the key reaches `createChannel`.
  editor.type("apiKey", "sk-1\n");
  // The second call starts while the first is still pending, and a third follows once both are
  // done; all three must give the same channel.
  const [first, second] = await Promise.all([editor.create(), editor.create()]);
  expect(first).toMatchObject({ id: "c1" });
  expect([second, await editor.create()]).toEqual([first, first]);
  expect(host.createChannel).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({
      name: "DeepSeek",
      apiKey: "sk-1",
      models: [{ id: "a", name: "A", enabled: true, source: "fetched" }],
    }),
  );
  expect(host.updateSettings).toHaveBeenCalledExactlyOnceWith({
    agentChannelIds: ["c1"],
    agentChannelId: "c1",
    agentModelId: "a",
  });
});

test("nothing is asked or created while something is missing", async () => {
  const editor = createNewChannelEditor(createStore(), "deepseek");
  editor.type("name", " ");
  expect(await editor.create()).toBeNull();
  expect(host.fetchModels).not.toHaveBeenCalled();

  editor.type("name", "DeepSeek");
  editor.type("apiKey", "wrong");
  host.fetchModels.mockResolvedValue({ success: false, message: "API Key 无效", models: [] });
  expect(await editor.create()).toBeNull();
  expect(editor.read()).toMatchObject({
    modelList: { result: { message: "API Key 无效" } },
    save: { isRunning: false },
  });
  expect(host.createChannel).not.toHaveBeenCalled();
});

test("reading the models leaves the answer to a test alone", async () => {
  const editor = createNewChannelEditor(createStore(), "custom", "https://relay.example.com/v1");
  editor.type("apiKey", "sk-1");
  editor.leaveField();
  await editor.test();
  await editor.fetchModels();
  expect(editor.read()).toMatchObject({
    values: { models: [{ id: "a", enabled: true }] },
    test: { result: { success: true } },
  });
});

test("models of a provider that the user has left are not taken", async () => {
  const editor = createNewChannelEditor(createStore(), "deepseek");
  // Holds the resolver, so that the test decides when the answer arrives: after the provider has
  // been changed.
  let answer = (_: Awaited<ReturnType<DesktopApi["fetchModels"]>>) => {};
  host.fetchModels.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  editor.type("apiKey", "sk-1");
  editor.leaveField();
  // The address may still be that of another provider.
  expect(host.fetchModels).not.toHaveBeenCalled();
  void editor.fetchModels();
  await vi.waitFor(() => expect(host.fetchModels).toHaveBeenCalled());
  editor.chooseProvider("zhipu");
  answer({ success: true, message: "", models: [{ id: "a", name: "A" }] });
  await Promise.resolve();
  expect(editor.read().values.models).toEqual([]);
  expect(host.cancelChannelRequest).toHaveBeenCalledOnce();
});

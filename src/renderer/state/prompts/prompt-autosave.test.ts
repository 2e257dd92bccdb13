/*
 * Runs the autosave on a fresh jotai store with fake timers and a mocked desktop API. Edits wait
 * in the store until a timer or flush() sends them, and the tests compare the calls that reached
 * the host with what the atoms then show. start() comes first in each test, because the timers
 * must be fake before an edit sets one.
 */
import type { DesktopApi } from "@riziro/shared/messages";
import { initialPromptConfig } from "@riziro/shared/system-prompts";
import { createStore } from "jotai";
import { afterEach, expect, test, vi } from "vitest";
import { getPromptAutosave, promptSaveStateAtom } from "./prompt-autosave";
import { storedPromptConfigAtom, systemPromptConfigAtom } from "./prompt-state";

const host = vi.hoisted(() => ({
  updateSystemPrompt: vi.fn<DesktopApi["updateSystemPrompt"]>(),
  deleteSystemPrompt: vi.fn<DesktopApi["deleteSystemPrompt"]>(),
}));
vi.mock("../../lib/desktop-api", () => ({ desktopAPI: host }));

const promptOf = (id: string) => ({ id, name: id, content: "", isBuiltin: false });

function start() {
  vi.useFakeTimers();
  host.updateSystemPrompt.mockImplementation(async (id, edit) => ({ ...promptOf(id), ...edit }));
  const store = createStore();
  store.set(storedPromptConfigAtom, { ...initialPromptConfig, prompts: [promptOf("a"), promptOf("b")] });
  return {
    ...getPromptAutosave(store),
    state: () => store.get(promptSaveStateAtom),
    shown: () => store.get(systemPromptConfigAtom).prompts.map(({ content }) => content),
  };
}

afterEach(() => {
  vi.useRealTimers();
  vi.resetAllMocks();
});

test("typing without a pause is saved in between, and the rest after the pause", async () => {
  const { edit, state } = start();
  edit("a", { name: "名" });
  // An edit every 400 ms keeps putting off the 500 ms pause, so the limit of 3,000 ms fires first,
  // when "8" from 2,800 ms is the newest text. "10" follows at 3,600 ms and is saved at 4,100 ms.
  for (let count = 1; count <= 10; count++) {
    edit("a", { content: String(count) });
    await vi.advanceTimersByTimeAsync(400);
  }
  expect(state()).toBe("pending");
  await vi.advanceTimersByTimeAsync(100);
  expect(host.updateSystemPrompt.mock.calls).toEqual([
    ["a", { name: "名", content: "8" }],
    ["a", { content: "10" }],
  ]);
  expect(state()).toBe("saved");
});

test("a late answer does not undo what was typed meanwhile", async () => {
  const { edit, flush, shown } = start();
  const answers: (() => void)[] = [];
  host.updateSystemPrompt.mockImplementation(
    (id, sent) => new Promise((resolve) => answers.push(() => resolve({ ...promptOf(id), ...sent }))),
  );
  edit("a", { content: "旧" });
  void flush();
  // The map now holds another edit object than the one sent, so the answer does not clear the
  // entry, and the same run sends it next.
  edit("a", { content: "新" });
  answers[0]!();
  await vi.advanceTimersByTimeAsync(0);
  expect(shown()).toEqual(["新", ""]);
  expect(host.updateSystemPrompt).toHaveBeenLastCalledWith("a", { content: "新" });
});

test("what cannot be saved stays, holds back no other prompt, and stops a deletion", async () => {
  const { edit, flush, remove, shown, state } = start();
  host.updateSystemPrompt.mockRejectedValueOnce(new Error("磁盘已满"));
  edit("a", { content: "甲" });
  edit("b", { content: "乙" });
  // remove() flushes before it deletes. "a" fails, "b" is still saved, and then the flush rejects,
  // so the deletion is not reached.
  await expect(remove("b")).rejects.toThrow("磁盘已满");
  expect([state(), shown()]).toEqual(["error", ["甲", "乙"]]);
  expect(host.deleteSystemPrompt).not.toHaveBeenCalled();

  await flush();
  expect(host.updateSystemPrompt.mock.calls.map(([id]) => id)).toEqual(["a", "b", "a"]);
  expect(state()).toBe("saved");
});

/*
 * Checks how a person's yes is remembered by confirmation id and input hash, using a fake dialog
 * that records each text and always answers 1.
 */
import { expect, test } from "vitest";
import type { PluginPageView } from "../pages/views";
import type { OperationCall } from "./operation";
import { createPerson } from "./person";

test("a yes counts for what the person saw, and only while the page still waits for it", async () => {
  const asked: string[] = [];
  const given = new AbortController();
  const person = createPerson({
    dialogs: {
      showMessage({ text }) {
        // `push` returns the new length, so the signal `given` aborts during the first dialog.
        // That yes must not count, which is why two dialogs are expected for three calls with
        // "safe".
        if (asked.push(text) === 1) given.abort();
        return Promise.resolve(1);
      },
    },
    mainWindow: () => ({}) as never,
  });
  const view = {} as PluginPageView;
  const confirm = (inputHash: string, signal = new AbortController().signal) =>
    person.confirm(
      { plugin: { manifest: { id: "a.b", name: "日历" } }, view, inputHash, signal } as unknown as OperationCall,
      "sessions.preset.request",
      { confirmationId: "1", deed: "把预设换成「安全」\n• 什么都可以" },
    );
  await expect(confirm("safe", given.signal)).rejects.toThrow();
  await confirm("safe");
  await confirm("safe");
  expect(asked).toEqual(Array(2).fill("「日历」想要把预设换成「安全」 • 什么都可以"));
  // The same confirmation id with another hash must be refused.
  await expect(confirm("automatic")).rejects.toThrow("confirmationId 已用于另一项更改");
});

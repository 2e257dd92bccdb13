/*
 * Runs createLending against one Core in memory: update writes into the same object that lendingTo
 * returns, so a stored answer decides later requests.
 */
import { expect, test, vi } from "vitest";
import { createLending } from "./lending";

test("a Core gets at this desktop once the person has agreed, is asked about once, and can be refused later", async () => {
  const core = { name: "工作室", lendsDesktop: undefined as boolean | undefined };
  // Button 1 refuses, so update stores false, which ?? keeps as an answer.
  const showMessage = vi.fn(async () => 1);
  const update = (_: string, input: object) => void Object.assign(core, input);
  const assertLent = createLending({
    targets: { lendingTo: () => core, update, windowsOf: () => [] },
    dialogs: { showMessage },
  });
  // Both ask before the dialog has answered.
  const outcomes = (await Promise.allSettled([assertLent("a"), assertLent("a")])).map(({ status }) => status);
  expect(outcomes).toEqual(["rejected", "rejected"]);
  await expect(assertLent("a")).rejects.toThrow("用户不允许");
  core.lendsDesktop = true;
  await assertLent("a");
  expect(showMessage).toHaveBeenCalledOnce();
});

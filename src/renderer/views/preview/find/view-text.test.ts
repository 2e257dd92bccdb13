/*
 * Checks that a finder refuses to step while a newer search is running, so nobody lands on matches
 * of the earlier query.
 */
import { EditorView } from "@codemirror/view";
import { expect, test, vi } from "vitest";
import { foundMatches, textIn } from "../text/found-matches";
import { finderIn } from "./view-text";

test("whoever goes on before a search has ended is not led to what the one before has found", async () => {
  // It would measure lines that nobody draws here.
  vi.spyOn(window, "requestAnimationFrame").mockReturnValue(0);
  const doc = `${"第一行\n".repeat(20_000)}货款\n货物`;
  const finder = finderIn(textIn(new EditorView({ doc, extensions: foundMatches })));
  const options = { caseSensitive: false, wholeWord: false, regex: false };
  expect(await finder.find("货", options)).toBe(2);
  await finder.step("next");
  // Not awaited on purpose: find notes that it is searching before its first pause, so the step
  // below gets undefined.
  const finding = finder.find("货物", options);
  expect(await finder.step("next")).toBeUndefined();
  expect(await finding).toBe(1);
});

import { expect, test, vi } from "vitest";
import { draftOf, keepDraft } from "./text-drafts";

vi.mock("idb-keyval", () => ({ createStore: () => undefined, get: async () => undefined, set: async () => {} }));

test("what was changed in a file of a Core is not shown in the file at the same path here, or on another Core", () => {
  const filePath = "/home/li/app/README.md";
  const draft = { basedOn: "a", text: "b" };
  keepDraft({ filePath, sessionId: "core:a%3Ab:s" }, draft);
  expect(draftOf({ filePath, sessionId: "core:a%3Ab:t" })).toBe(draft);
  for (const sessionId of ["s", undefined, "core:a:s"]) expect(draftOf({ filePath, sessionId })).toBeUndefined();
});

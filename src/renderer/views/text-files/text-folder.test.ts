/*
 * Checks with a folder whose `read` always fails that `readUnlessGone` passes the error on for a
 * listed file and returns undefined for an unlisted one.
 */
import { expect, test } from "vitest";
import { readUnlessGone, type TextFolder } from "./text-folder";

test("a file that cannot be read counts as deleted only when its folder no longer lists it", async () => {
  const file = { type: "file" as const, name: "a.md", relativePath: "notes/a.md", size: 1, isText: true };
  // The file lies one level down, so finding it takes the search through `children`.
  const folder: TextFolder = {
    list: async () => [{ type: "directory", name: "notes", relativePath: "notes", children: [file] }],
    read: () => Promise.reject(new Error("the line is broken")),
    write: async () => {},
  };
  await expect(readUnlessGone(folder, "notes/a.md")).rejects.toThrow("the line is broken");
  expect(await readUnlessGone(folder, "notes/b.md")).toBeUndefined();
});

/*
 * Pins how the path helpers treat a preview record: the repair of Windows paths, the folder a
 * relative path starts from, the folders to look in, and the parent folder of a path.
 */
import { expect, test } from "vitest";
import { getParentDirectory, getPreviewAccess, getPreviewFilePath, normalizePreviewPath } from "./preview-paths";

// The name li.rizirodata stays whole because a slash or the end must follow the folder name, and
// the /home path stays because it has no drive letter.
test.each([
  ["C:\\\\Users\\王\\a.md", "C:/Users/王/a.md"],
  ["C:/Users/li.riziro/agent-workspaces/a.md", "C:/Users/li/.riziro/agent-workspaces/a.md"],
  ["c:\\Users\\li.Dazedo-Dez", "c:/Users/li/.Dazedo-Dez"],
  ["C:/Users/li/.riziro/a", "C:/Users/li/.riziro/a"],
  ["C:/Users/li.rizirodata/a", "C:/Users/li.rizirodata/a"],
  ["/home/li.riziro/a\\b", "/home/li.riziro/a\\b"],
])("%s is meant as %s", (given, meant) => {
  expect(normalizePreviewPath(given)).toBe(meant);
});

const record = { filePath: "docs/a.md", previewOnly: true, readOnly: false };

// With previewOnly false, /w is passed over for gitRoot, whose trailing slash is dropped before
// joining.
test.each([
  [{ basePaths: ["D:\\工作\\"], gitRoot: "/repo" }, "D:/工作/docs/a.md"],
  [{ previewOnly: false, basePaths: ["/w"], gitRoot: "/repo/" }, "/repo/docs/a.md"],
  [{ dirPath: "/w" }, "/w/docs/a.md"],
  [{}, "/home/docs/a.md"],
  [{ basePaths: [""] }, "docs/a.md"],
  [{ filePath: "/x/a.md", dirPath: "/w" }, "/x/a.md"],
])("with %j the file is %s", (fields, path) => {
  expect(getPreviewFilePath({ ...record, ...fields }, "/home")).toBe(path);
});

test("every folder that the record names is a place to look in, once", () => {
  // Both basePaths and dirPath name /w, which appears once and keeps its first place.
  const state = { ...record, basePaths: ["/w", ""], gitRoot: "/repo", dirPath: "/w" };
  expect(getPreviewAccess("s", state, "/home")).toEqual({
    sessionId: "s",
    candidateBasePaths: ["/w", "/repo", "/home"],
  });
});

// A path whose only slash is at index 0, or that has none, gets the fallback.
test.each([
  ["/a/b.md", "/a"],
  ["C:\\a\\b.md", "C:\\a"],
  ["/b.md", "/"],
  ["b.md", "/"],
])("%s lies in %s", (path, folder) => {
  expect(getParentDirectory(path, "/")).toBe(folder);
});

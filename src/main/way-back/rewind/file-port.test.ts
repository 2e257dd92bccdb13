/*
 * Drives the file port against a real temporary folder that all tests share. Each change goes
 * through swapFile with the revision it expects, either "absent" or one just read by
 * currentRevision, and the outcome is read back from the disk. Every test uses names of its own,
 * so none depends on another having run.
 */
import { linkSync, mkdirSync, mkdtempSync, readdirSync, readlinkSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { currentRevision, inspectFile, swapFile, type FilePlace } from "./file-port";
import { knowsLinks } from "../../../../tools/testing/wine";

const rootPath = mkdtempSync(join(tmpdir(), "riziro-port-"));
afterAll(() => rmSync(rootPath, { recursive: true }));
mkdirSync(join(rootPath, "folder"));
// Leads out of rootPath, which is what makes a path through it unacceptable. Removing the root
// afterwards deletes the link and not the folder behind it.
symlinkSync(tmpdir(), join(rootPath, "link"));

// The protected name is compared in lower case, so ".Git" is caught too. "link/deep/x" fails on
// its way up through the parents, at "link" itself. "folder" is refused because a removal, unlike
// a write, does not accept a folder in the place.
test.for([
  ["", "INVALID_RELATIVE_PATH"],
  ["../x", "INVALID_RELATIVE_PATH"],
  ["a//b", "INVALID_RELATIVE_PATH"],
  ["/etc/passwd", "INVALID_RELATIVE_PATH"],
  ["sub/.Git/config", "PROTECTED_PATH"],
  ...(knowsLinks ? ([["link/deep/x", "UNSAFE_PARENT"]] as const) : []),
  ["folder", "UNSAFE_FILE"],
] as const)("'%s' is refused with %s", async ([relativePath, code]) => {
  await expect(swapFile({ rootPath, relativePath }, undefined, "absent")).rejects.toMatchObject({ code });
});

test("a file with a second name is saved and put back like others, and its twin stays", async () => {
  const [place, twin] = ["one", "two"].map((relativePath) => ({ rootPath, relativePath })) as [FilePlace, FilePlace];
  await swapFile(place, { content: Buffer.from("now"), mode: 0o666 }, "absent");
  linkSync(join(rootPath, "one"), join(rootPath, "two"));
  // The new content is renamed over "one", which replaces that name instead of writing into the
  // shared file. Writing in place would turn "two" into "before" as well.
  await swapFile(place, { content: Buffer.from("before"), mode: 0o666 }, await currentRevision(place));
  expect([await inspectFile(place), await inspectFile(twin)].map((file) => String(file?.content))).toEqual([
    "before",
    "now",
  ]);
});

test("bytes and modes come back exactly, and only over the expected revision", async () => {
  const place = { rootPath, relativePath: ".context/gone/run.bin" };
  // Windows knows no right to run a file.
  const mode = process.platform === "win32" ? 0o666 : 0o777;
  // These bytes are not valid UTF-8 and end in CR LF, so any detour through text would show. The
  // wide mode would lose bits to a usual umask if it were only passed to open.
  const file = { content: Buffer.from([0, 0xff, 0xfe, 13, 10]), mode };
  await swapFile(place, file, "absent");
  // Removal is bound to the revision too: the file now exists, so "absent" no longer fits.
  await expect(swapFile(place, undefined, "absent")).rejects.toMatchObject({ code: "CAS_MISMATCH" });
  expect(await inspectFile(place)).toEqual(file);
  await swapFile(place, undefined, await currentRevision(place));
  // Neither the file nor a temporary one is left, while the folder that the first swap made stays.
  expect(readdirSync(join(rootPath, ".context/gone"))).toEqual([]);
});

test.runIf(knowsLinks)("a link comes back as one, and what it leads to is never read or written", async () => {
  const [place, goal] = ["a-link", "goal"].map((relativePath) => ({ rootPath, relativePath })) as [
    FilePlace,
    FilePlace,
  ];
  await swapFile(goal, { content: Buffer.from("text"), mode: 0o666 }, "absent");
  symlinkSync("goal", join(rootPath, "a-link"));
  // For a link, content holds where it leads, so this value is enough to make it again after a
  // plain file has taken its place.
  const link = (await inspectFile(place))!;
  await swapFile(place, { content: Buffer.from("own"), mode: 0o666 }, await currentRevision(place));
  expect(String((await inspectFile(goal))!.content)).toBe("text");
  await swapFile(place, link, await currentRevision(place));
  expect(readlinkSync(join(rootPath, "a-link"))).toBe("goal");
});

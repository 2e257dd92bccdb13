/*
 * Tests workspace memory through the page's calls, against real files in a temporary folder. They
 * cover three things: reading and writing the profile and notes within their folders, searching
 * notes and archive by any part of their text, and resolving the names with which notes link to
 * each other. Files are also changed behind the host's back, as an agent would, to see that
 * answers follow the disk.
 */
import { rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { knowsLinks } from "../../../tools/testing/wine";
import { fileAt, startTestSessions } from "./test-sessions";

test("a workspace's profile and notes are read and written, and no path or link leads out of them", async () => {
  const { page, layout, root, defaultWorkspace } = await startTestSessions();
  const { slug } = await defaultWorkspace();
  const folder = join(layout.agentWorkspacesDir, slug);
  fileAt(join(folder, "CLAUDE.md"), "旧的");
  expect(await page.call("agent:read-workspace-profile", slug)).toMatchObject({
    relativePath: "CLAUDE.md",
    content: "旧的",
  });
  await page.call("agent:write-workspace-profile", slug, "新的");
  expect(await page.call("agent:read-workspace-profile", slug)).toMatchObject({ content: "新的" });

  const read = (path: string) => page.call("agent:read-workspace-auto-memory-file", slug, path);
  const write = (path: string, text = "笔记", basedOn?: string) =>
    page.call("agent:write-workspace-auto-memory-file", slug, path, text, basedOn);
  // A missing MEMORY.md reads as empty, while any other missing note is an error.
  expect(await read("MEMORY.md")).toMatchObject({ content: "" });
  await expect(read("a.md")).rejects.toThrow("文件不存在: a.md");
  // The backslash in z\\b.md is a separator on every platform: the note is later listed under z
  // and read as z/b.md.
  for (const path of ["a.md", "MEMORY.md", "z\\b.md", ".hidden"]) await write(path);
  await write("picture", "\0");
  // The link leads to the root, outside the notes. It must neither be listed nor written through.
  if (knowsLinks) symlinkSync(root, join(folder, ".riziro/memory/out"));
  const listed = await page.call("agent:list-workspace-auto-memory-files", slug);
  // Folders come first, then MEMORY.md ahead of the other names. The hidden file and the link are
  // absent.
  expect(listed.map(({ name }) => name)).toEqual(["z", "MEMORY.md", "a.md", "picture"]);
  // The size is in bytes: two characters of three bytes each in UTF-8.
  expect(await read("z/b.md")).toMatchObject({ content: "笔记", size: 6 });
  // Three notes of 6 bytes make 18. The file named picture is listed above but not counted here.
  expect((await page.call("agent:get-workspace-memory-summary", slug)).autoMemory).toMatchObject({
    fileCount: 3,
    totalSize: 18,
  });

  for (const [path, refusal] of [
    ["", "相对路径不能为空"],
    ["/etc/passwd", "禁止传入绝对路径"],
    ["..\\x.md", "禁止访问 auto memory 目录外"],
    ...(knowsLinks ? [["out/new.md", "禁止通过软链接"] as const] : []),
  ] as const) {
    await expect(write(path)).rejects.toThrow(refusal);
  }
  // The last argument is the text that the writer started from. The file holds 笔记, not 旧的, so the
  // write is refused; with the right text the next one passes.
  await expect(write("a.md", "新的", "旧的")).rejects.toThrow("刚刚在别处改过");
  await write("a.md", "新的", "笔记");
  await expect(page.call("agent:write-workspace-profile", slug, "更新的", "旧的")).rejects.toThrow("刚刚在别处改过");
  const remove = (path: string) => page.call("agent:delete-workspace-memory-file", slug, "auto-memory", path);
  await remove("z/b.md");
  await expect(read("z/b.md")).rejects.toThrow("文件不存在");
  // An empty path would mean the folder itself, and the others lead out by dots or through the
  // link.
  for (const path of ["", "../../CLAUDE.md", "out/settings.json"]) await expect(remove(path)).rejects.toThrow();
  // One byte over 10 MB is already too much, though the message rounds it to 10.00.
  await expect(write("a.md", "x".repeat(10 * 1024 * 1024 + 1))).rejects.toThrow("内容过大（10.00 MB）");
});

test("notes are found by a word inside their text, wherever the agent was told to write them", async () => {
  const { page, layout, defaultWorkspace } = await startTestSessions();
  const { slug } = await defaultWorkspace();
  const folder = join(layout.agentWorkspacesDir, slug);
  const notes = join(folder, ".riziro/memory");
  const archive = join(folder, "workspace-files/.context/memory-archive");
  // The preface fills 60 characters, so the words searched for lie well inside the text. The word
  // 发布 occurs in the file's name alone.
  fileAt(join(notes, "发布.md"), `${"前言。".repeat(20)}上次在服务器上部署失败，因为证书过期了。deploy.sh 要先改。`);
  fileAt(join(archive, "会议/纪要.MD"), "周会决定改用新的数据库。");
  // This one has the searched word in both name and text, but lies in a hidden folder and must
  // never turn up.
  fileAt(join(archive, ".hidden/部署.md"), "部署");
  const found = async (query: string, topK?: number) =>
    (await page.call("agent:search-memory-archive", slug, query, topK)).map(({ relativePath }) => relativePath);

  // Case, full-width letters, blanks within a word and a stray null character make no difference.
  // A piece that cuts across words, such as 务器上部, is found as well.
  for (const query of [
    "部署",
    "证书",
    "deploy.sh",
    "DEPLOY 证书",
    "证书、部署",
    "发布",
    "务器上部",
    "ＤＥＰＬＯＹ．ｓｈ",
    "部 署",
    "部署\0",
  ]) {
    expect.soft(await found(query), query).toEqual(["发布.md"]);
  }
  // Reversed characters do not match, and blanks or dashes alone find nothing. The last query must
  // be taken as text: 过 is in the note, so a working OR would have found it.
  for (const query of ["署部", " ", "——", '" OR "过']) expect.soft(await found(query), query).toEqual([]);
  // No note has all of it: those that have a part of it come then.
  expect(await found("服务器部署")).toEqual(["发布.md"]);
  // No note has both words, so each note with one of them is given. The order is left open.
  expect((await found("部署 周会")).sort()).toEqual(["会议/纪要.MD", "发布.md"].sort());
  expect(await found("纪要")).toEqual(["会议/纪要.MD"]);
  // A limit of 0 still gives one result. The match begins at character 74, after 60 of preface and
  // 14 more, and the excerpt starts 60 characters earlier, at 14, which is a full stop of the
  // preface.
  expect(await page.call("agent:search-memory-archive", slug, "证书过期", 0)).toMatchObject([
    {
      kind: "auto-memory",
      content: expect.stringMatching(/^。前言。.*上次.*证书过期了。/),
      startIndex: 14,
      matchedTokens: ["证书过期"],
    },
  ]);

  // The files change without a call to the host, and the next search must already know: old text
  // is gone, new text is found, and a deleted folder gives nothing.
  fileAt(join(notes, "发布.md"), "现在一切都好。");
  rmSync(join(archive, "会议"), { recursive: true });
  expect([await found("部署"), await found("一切"), await found("纪要")]).toEqual([[], ["发布.md"], []]);
});

test("a note is found by the name that another gives it, and tells who names it", async () => {
  const { page, layout, defaultWorkspace } = await startTestSessions();
  const { slug } = await defaultWorkspace();
  const notes = join(layout.agentWorkspacesDir, slug, ".riziro/memory");
  // The note has a title, a file name and a description to be found by. It also links to itself,
  // which must not count as a backlink.
  const release = fileAt(
    join(notes, "release.md"),
    '---\ntitle: "发布流程"\ndescription: 上线前的检查\n---\n[[发布流程]]',
  );
  fileAt(join(notes, "a.md"), "见 [[发布流程|这里]]");
  // A longer name that merely begins with the title is another name, so this note is no backlink
  // either.
  fileAt(join(notes, "b.md"), "[[发布流程图]]");
  // With no match the optional access gives undefined, as for 无 below.
  const matchOf = async (name: string) => (await page.call("agent:resolve-memory-wikilink", slug, name))?.match;
  expect([
    await matchOf("发布 流程"),
    await matchOf(" ＲＥＬＥＡＳＥ "),
    await matchOf("检查"),
    await matchOf("无"),
  ]).toEqual(["name", "filename", "contains", undefined]);
  // The link in a.md counts although it shows another text after the bar.
  expect(await page.call("agent:get-memory-backlinks", slug, release, "发布流程")).toMatchObject([
    { relativePath: "a.md", kind: "auto-memory" },
  ]);
});

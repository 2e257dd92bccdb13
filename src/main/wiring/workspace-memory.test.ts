import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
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
  const write = (path: string, text = "笔记") => page.call("agent:write-workspace-auto-memory-file", slug, path, text);
  expect(await read("MEMORY.md")).toMatchObject({ content: "" });
  await expect(read("a.md")).rejects.toThrow("文件不存在: a.md");
  for (const path of ["a.md", "MEMORY.md", "z\\b.md", ".hidden"]) await write(path);
  await write("picture", "\0");
  symlinkSync(root, join(folder, ".riziro/memory/out"));
  const listed = await page.call("agent:list-workspace-auto-memory-files", slug);
  expect(listed.map(({ name }) => name)).toEqual(["z", "MEMORY.md", "a.md", "picture"]);
  expect(await read("z/b.md")).toMatchObject({ content: "笔记", size: 6 });
  expect((await page.call("agent:get-workspace-memory-summary", slug)).autoMemory).toMatchObject({
    fileCount: 3,
    totalSize: 18,
  });

  for (const [path, refusal] of [
    ["", "相对路径不能为空"],
    ["/etc/passwd", "禁止传入绝对路径"],
    ["..\\x.md", "禁止访问 auto memory 目录外"],
    ["out/new.md", "禁止通过软链接"],
  ] as const) {
    await expect(write(path)).rejects.toThrow(refusal);
  }
  await expect(write("a.md", "x".repeat(10 * 1024 * 1024 + 1))).rejects.toThrow("内容过大（10.00 MB）");
});

/*
 * Tests the global memory from both sides: the person's page, which lists, reads, writes and
 * deletes files, and the agents' tools, which append and search. Each test begins with start,
 * which brings up a host of its own and returns short forms of these calls. Both sides work on the
 * same folder, so what one writes is checked through the other or directly on the disk.
 */
import { chmodSync, existsSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join, sep } from "node:path";
import type { AgentTool } from "@riziro/agent-core/contract";
import { expect, test } from "vitest";
import { knowsLinks } from "../../../tools/testing/wine";
import { fileAt, startTestSessions } from "./test-sessions";

async function start() {
  const host = await startTestSessions();
  const folder = host.layout.globalMemoryDir;
  const tools = host.memory.globalTools();
  return {
    ...host,
    folder,
    at: (name: string) => join(folder, name),
    textOf: (name: string) => readFileSync(join(folder, name), "utf8"),
    read: (path: string) => host.page.call("agent:read-global-memory-file", path),
    // Without basedOn the text is written with no claim about what stood there before; with it,
    // the write holds only if the file still has that text.
    write: (path: string, text = "笔记", basedOn?: string) =>
      host.page.call("agent:write-global-memory-file", path, text, basedOn),
    /** As a model calls them: what it sends is checked first. */
    call: (name: string, input: object) =>
      callTool(
        tools.find((tool) => tool.name === name)!,
        input,
      ),
  };
}

async function callTool({ input: schema, run }: AgentTool, input: object) {
  // The schema's parse refuses bad input before the tool runs, and a signal made of no others
  // never aborts. The tool's result is JSON inside its first piece of text.
  const { content } = await run(schema.parse(input), { toolUseId: "call", signal: AbortSignal.any([]) });
  return JSON.parse((content[0] as { text: string }).text) as Record<string, unknown>;
}

test("the memory begins with its topics, and what the person deletes stays deleted", async () => {
  const { page, folder, write } = await start();
  const names = async () => (await page.call("agent:list-global-memory-files")).map(({ name }) => name);
  expect(await names()).toContain("user-profile.md");
  await page.call("agent:delete-global-memory-file", "servers.md");
  fileAt(join(folder, "picture.png"));
  symlinkSync(join(folder, "devices.md"), join(folder, "link.md"));
  // Only where "\" is an ordinary character in a name; on Windows it would put b.md into a folder
  // "a".
  if (sep === "/") fileAt(join(folder, "a\\b.md"));
  await write("工作/项目/甲.md", "甲项目");
  // The picture, the link and the name with a backslash are left out, servers.md has not come
  // back, and the nested file shows only as its top folder.
  expect(await names()).toEqual([
    "工作",
    "devices.md",
    "inferences.md",
    "MEMORY.md",
    "preferences.md",
    "user-profile.md",
  ]);
  // The five files listed above and the nested 甲.md make 6.
  expect(await page.call("agent:get-global-memory-summary")).toMatchObject({ indexExists: true, fileCount: 6 });
  expect(await page.call("agent:search-global-memory", "甲 项目")).toMatchObject([{ relativePath: "工作/项目/甲.md" }]);

  await page.call("agent:delete-global-memory-file", "工作/项目/甲.md");
  // The folders left empty by the deletion are gone as well, up to the top one.
  expect(existsSync(join(folder, "工作"))).toBe(false);
});

const behindLinks: [string, string][] = [
  ["link.md", "不允许访问符号链接"],
  ["out/a.md", "全局记忆路径越界"],
];

// Each row is a path and the refusal expected for it; the rows behind links join only where the
// system knows links.
test.each([
  ["/etc/a.md", "全局记忆路径无效"],
  ["a\\b.md", "全局记忆路径无效"],
  [" ", "全局记忆路径无效"],
  ["../a.md", "只允许访问全局记忆目录内的 Markdown 文件"],
  ["a.txt", "只允许访问全局记忆目录内的 Markdown 文件"],
  ...(knowsLinks ? behindLinks : []),
  ["none.md", "全局记忆文件不存在: none.md"],
  ["foreign.md", "全局记忆文件无效或超过 10 MB"],
])("%j is refused: %s", async (path, refusal) => {
  const { root, folder, read, write } = await start();
  fileAt(join(folder, "foreign.md"));
  // These bytes are not valid UTF-8, so the file is refused although it is far below the limit of
  // size that the same message names.
  writeFileSync(join(folder, "foreign.md"), Buffer.from([0xc4, 0xe3, 0xba, 0xc3]));
  symlinkSync(join(root, "settings.json"), join(folder, "link.md"));
  // Through this link "out/a.md" would be a.md in the root, outside the memory; the last check of
  // the test looks for just that file.
  symlinkSync(root, join(folder, "out"));
  await expect(read(path)).rejects.toThrow(refusal);
  // A missing file cannot be read but may well be written, so "none.md" is left out here.
  if (path !== "none.md") await expect(write(path)).rejects.toThrow(refusal);
  expect(existsSync(join(root, "a.md"))).toBe(false);
});

test("an edit of a text that has changed meanwhile is refused, and nothing is lost", async () => {
  const { page, read, write, call, textOf, folder } = await start();
  const { content } = await read("preferences.md");
  // Changes the file after it was read, so that content is out of date when the write below is
  // based on it.
  await call("append_global_memory", { category: "preferences", entry: "先给结论" });
  expect(page.received("window:answers-outdated")).toEqual([
    [expect.arrayContaining(["agent:list-global-memory-files"])],
  ]);
  await expect(write("preferences.md", "旧的加上新的", content)).rejects.toThrow("刚刚在别处改过");
  // The refused write has left the agent's entry in place.
  expect(textOf("preferences.md")).toBe("# 工作方式\n\n- 先给结论\n");
  await write("preferences.md", "新的", textOf("preferences.md"));
  // A base for a file that does not exist counts as changed too: it must have been deleted since
  // it was read.
  await expect(write("gone.md", "新的", "旧的")).rejects.toThrow("刚刚在别处改过");
  // Neither the refused nor the accepted writes leave a lock or a temporary file behind.
  expect([textOf("preferences.md"), readdirSync(folder).filter((name) => /lock|tmp/.test(name))]).toEqual(["新的", []]);
});

/**
 * The two differ only in their session, so the tests below turn on the session alone.
 */
const [one, two] = ["一", "二"].map((sessionId) => ({ sessionId, date: "2026-12-01", observation: "总在晚上提交" }));
test("an agent adds single conclusions once, and inferences only with evidence", async () => {
  const { page, call, textOf, read } = await start();
  const append = (entry: string, more: object = { category: "profile" }) =>
    call("append_global_memory", { entry, ...more });
  // The leading "- " is taken off before the entry is stored, so the same entry without it counts
  // as a repeat in the next line.
  expect(await append("- 住在 上海")).toMatchObject({ path: "user-profile.md", added: true });
  expect(await append("住在 上海")).toMatchObject({ added: false });
  expect(textOf("user-profile.md")).toBe("# 用户背景\n\n- 住在 上海\n");
  // Three characters long, but only one once the spaces are trimmed, and so below the minimum of
  // 3.
  await expect(append("  甲")).rejects.toThrow("3–2000 字符");
  await expect(append("第一行\n第二行")).rejects.toThrow("3–2000 字符");

  // The second entry is contained word for word in the first but says the opposite, so repeats
  // must not be found by looking for a part of the text.
  for (const entry of ["不使用 Docker 部署", "使用 Docker 部署"]) {
    expect(await append(entry)).toMatchObject({
      added: true,
      message: expect.stringContaining("写入已完成") as string,
    });
  }
  // Case and the number of spaces make no difference to what counts as a repeat.
  expect(await append("使用 docker  部署")).toMatchObject({
    added: false,
    message: expect.stringContaining("没有重复") as string,
  });
  expect(await call("search_global_memory", { query: "Docker怎么部署" })).toMatchObject({
    hits: [{ content: expect.stringContaining("Docker") as string }],
  });
  await page.call("agent:delete-global-memory-file", "user-profile.md");
  await append("住在 杭州");
  // The append makes the file anew with its heading, and the entries deleted with it do not
  // return.
  expect(textOf("user-profile.md")).toBe("# 用户背景\n\n- 住在 杭州\n");

  const inferred = { category: "inference", confidence: "high" };
  // In turn: no confidence, no evidence, the same session twice, and a date that is not written as
  // YYYY-MM-DD. Each is refused with the same message.
  for (const more of [
    { confidence: undefined, evidence: [one, two] },
    {},
    { evidence: [one, one] },
    { evidence: [one, { ...two, date: "2026-1-1" }] },
  ])
    await expect(append("习惯晚上工作", { ...inferred, ...more })).rejects.toThrow("至少两个不同会话");
  expect(await append("习惯晚上工作", { ...inferred, evidence: [one, two] })).toMatchObject({ added: true });
  // The date of recording is the day of the test run, so only its form is checked.
  expect(textOf("inferences.md")).toMatch(
    /\n\n- \[推断\] 习惯晚上工作\n {2}- 置信度：高；记录日期：[\d-]{10}（UTC）\n {2}- 来源：一；日期：2026-12-01；依据：总在晚上提交\n/,
  );
  expect(await call("search_global_memory", { query: "杭" })).toMatchObject({
    hits: [{ relativePath: "user-profile.md" }],
  });
  expect((await read("inferences.md")).content).toContain("来源：二");
});

// Root may read all, and on Windows no file loses that right by its mode.
test.runIf(process.getuid?.())("a file that cannot be read is not written over", async () => {
  const { write, at, read } = await start();
  await write("a.md", "旧的");
  chmodSync(at("a.md"), 0);
  await expect(write("a.md", "新的")).rejects.toThrow();
  // Given back so that the test itself can read the file and see the old text.
  chmodSync(at("a.md"), 0o600);
  expect(await read("a.md")).toMatchObject({ content: "旧的" });
});

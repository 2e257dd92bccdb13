import { createHash } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { defineAgentTool, jsonOutcome } from "@riziro/agent-core/contract";
import type { HostRequest } from "@riziro/shared/core";
import { afterAll, expect, test, vi } from "vitest";
import * as z from "zod";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { createStagedFiles } from "../files/staged-files";
import { createHostRequests } from ".";

const folder = mkdtempSync(join(tmpdir(), "riziro-host-"));
afterAll(() => removeFolder(folder));

function createHost() {
  // The one run that is bound, as session and run. Clearing the set is how a test ends it.
  const runs = new Set(["s/r"]);
  const written = vi.fn();
  const shown = vi.fn();
  const clipboard = defineAgentTool({
    server: "clipboard",
    name: "clipboard_write_text",
    knownAs: "clipboard_write_text",
    leaves: "nothing",
    description: "",
    input: () => z.object({ text: z.string() }),
    async run({ text }) {
      written(text);
      // The run ends while its own tool is at work, so that the text is written but the check
      // after it fails.
      if (text === "last words") runs.clear();
      return jsonOutcome({ writtenChars: text.length });
    },
  });
  const handle = createHostRequests({
    coreId: "core",
    isBoundRun: (sessionId, runId) => runs.has(`${sessionId}/${runId}`),
    pageNameOf: (sessionId) => `core:core:${sessionId}`,
    stagedFiles: createStagedFiles(folder),
    toolsFor: () => [clipboard],
    show: shown,
    assertLent: async () => {},
  });
  // A fresh id each time, because the handler serves an id once. A test that wants a repeat gives
  // its own.
  const request = (more: Partial<HostRequest>): HostRequest => ({
    coreId: "core",
    sessionId: "s",
    runId: "r",
    requestId: crypto.randomUUID(),
    operation: "clipboard.write",
    payload: { text: "a" },
    ...more,
  });
  return { handle: (more: Partial<HostRequest>) => handle(request(more)), written, shown };
}

/**
 * Size and digest are taken from the bytes and not the characters: "# 好" has 3 characters but 5
 * bytes.
 */
const contentOf = (name: string, text: string) => ({
  name,
  base64: Buffer.from(text).toString("base64"),
  byteLength: Buffer.byteLength(text),
  sha256: createHash("sha256").update(text).digest("hex"),
});

// The cases follow the order of the checks: connection and run, payload, then what each operation
// demands. The clipboard text has 400,000 characters of 3 bytes, 1,200,000 in all, and so exceeds
// the limit of 1,048,576 bytes. The content with byteLength 2 is well formed, but decodes to one
// byte, and therefore fails at the later comparison.
test.each<[string, Partial<HostRequest>]>([
  ["宿主请求与当前 Core 连接或运行不匹配", { coreId: "other" }],
  ["宿主请求与当前 Core 连接或运行不匹配", { runId: "ended" }],
  ["宿主请求内容无效", { payload: null }],
  ["剪贴板文本无效或过大", { payload: { text: "字".repeat(400_000) } }],
  ["浏览器工具名无效", { operation: "browser.invoke", payload: { tool: "clipboard_write_text", input: {} } }],
  ["浏览器工具参数无效", { operation: "browser.invoke", payload: { tool: "BrowserObserve", input: [] } }],
  ["Core 预览内容无效", { operation: "preview.open", payload: { content: contentOf("../a", "a") } }],
  [
    "Core 预览内容校验失败",
    { operation: "preview.open", payload: { content: { ...contentOf("a", "a"), byteLength: 2 } } },
  ],
  [
    "该格式没有可用的渲染器，浏览器内无法有意义地预览。",
    { operation: "preview.open", payload: { content: contentOf("安装.exe", "a") } },
  ],
  ["不支持的宿主操作", { operation: "shell.run" as never }],
])("refuses with %s", async (error, request) => {
  const { handle, written, shown } = createHost();
  expect(await handle(request)).toMatchObject({ ok: false, error });
  expect(shown).not.toHaveBeenCalled();
  expect(written).not.toHaveBeenCalled();
});

test("each request is carried out once, and its answer counts only while the run goes on", async () => {
  const { handle, written } = createHost();
  const requestId = "once";
  // Both are under way at once. The first notes its id before it waits for anything, so the second
  // finds it taken even though no answer exists yet.
  const both = await Promise.all([handle({ requestId }), handle({ requestId })]);
  expect(both).toMatchObject([
    { ok: true, value: { writtenChars: 1 } },
    { ok: false, error: "宿主请求已执行或正在执行" },
  ]);
  expect(await handle({ payload: { text: "last words" } })).toMatchObject({ ok: false });
  // Once for the pair and once for the last words: a refused answer does not undo what the tool
  // did.
  expect(written).toHaveBeenCalledTimes(2);
});

test("a file is shown from a private copy, and from another one when somebody has changed that", async () => {
  const { handle, shown } = createHost();
  const request = { operation: "preview.open", payload: { content: contentOf("笔记.md", "# 好") } } as const;
  expect(await handle(request)).toMatchObject({ ok: true });
  const [{ filePath, sessionId }] = shown.mock.lastCall as [{ filePath: string; sessionId: string }];
  // The page's name for the session is passed on, not the Core's own "s", and the copy can be read
  // but not written.
  expect([sessionId, readFileSync(filePath, "utf8"), statSync(filePath).mode & 0o777]).toEqual([
    "core:core:s",
    "# 好",
    // Windows knows only whether a file may be written.
    process.platform === "win32" ? 0o444 : 0o400,
  ]);
  // As programs do that write a new file in the place of the old one.
  rmSync(filePath);
  // The path stays the same while the content differs, so a copy looked up by its path alone would
  // now show the wrong text.
  writeFileSync(filePath, "别的");
  await handle(request);
  const [later] = shown.mock.lastCall as [{ filePath: string }];
  // The changed file is left as it is, and the second request gets a path of its own with the
  // content that was sent.
  expect([filePath, later.filePath].map((path) => readFileSync(path, "utf8"))).toEqual(["别的", "# 好"]);
});

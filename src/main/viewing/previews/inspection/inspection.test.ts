/*
 * Runs file inspection and the agent tools against real files in a temporary folder that is
 * rebuilt for each test, with rendering, text extraction and the viewer replaced by stubs. Most
 * cases go through the `inspect` helper, which fills in a default file, place and ports, and they
 * compare the outcome object, since a failed inspection is answered and not thrown. The last test
 * drives the tools themselves.
 */
import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { isWithin } from "@riziro/storage/files";
import type { AgentPreviewResult } from "@riziro/shared/messages";
import iconv from "iconv-lite";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { knowsLinks } from "../../../../../tools/testing/wine";
import { inspectPreviewFile, type InspectionRequest } from "./inspect-file";
import { createPreviewTools } from "./tools";

let folder: string;
let cwd: string;
beforeEach(() => {
  // The temporary directory may itself be reached through a link, as on macOS. Expected paths are
  // built from `cwd`, so they must begin with the real path to match resolved ones.
  folder = realpathSync(mkdtempSync(join(tmpdir(), "riziro-inspection-")));
  // The working folder sits one level below `folder`, which leaves room for a file that exists but
  // lies outside it.
  cwd = join(folder, "工作");
  for (const name of ["out", "a", "b", ".ssh"]) mkdirSync(join(cwd, name), { recursive: true });
  // The names set up the lookups: `chart.png` exists once and not at the top, `two.png` twice, and
  // `deck.pptx` both in an open and in a forbidden folder. The notes are one character longer than
  // the text limit.
  for (const [name, content] of Object.entries({
    "page.html": "<h1>你好</h1>",
    "out/chart.png": "png",
    "a/two.png": "1",
    "b/two.png": "2",
    ".ssh/id.txt": "key",
    "deck.pptx": "",
    ".ssh/deck.pptx": "",
    "old.doc": "",
    "tool.exe": "",
    "notes.md": "字".repeat(50_001),
  })) {
    writeFileSync(join(cwd, name), content);
  }
  writeFileSync(join(folder, "private.txt"), "private");
  // The link lies inside the working folder while its target does not, so a check of the written
  // path alone would let it through.
  symlinkSync(join(folder, "private.txt"), join(cwd, "link.txt"));
});
afterEach(() => removeFolder(folder));

const picture = { data: "AAAA", mediaType: "image/jpeg", page: 1 };
/**
 * One mock serves all tests, so its recorded calls add up; assertions look at the last call for
 * that reason.
 */
const render = vi.fn(async (): Promise<AgentPreviewResult> => ({ images: [picture] }));
/**
 * A function, not a constant, because `render` is meant to be joined with checks made afresh for
 * each test.
 */
const ports = () => ({
  // The check is a promise of a predicate: it answers false for whatever lies in `.ssh` and true
  // elsewhere.
  safetyCheck: async () => (real: string) => !isWithin(join(cwd, ".ssh"), real),
  extractText: async () => "文字",
  render,
});
const place = (more: object = {}) => ({ sessionId: "s", cwd, allowedRoots: [], ...more });
/**
 * The cast lets the table pass values that the type forbids, such as a scope of `some`, which a
 * model could still send.
 */
const inspect = (request: object, more?: object) =>
  inspectPreviewFile({ filePath: "page.html", ...request } as InspectionRequest, place(more), ports());

// Each row is a request, the expected code and a part of the message. `.ssh/id.txt` lies inside
// the working folder, so the safety check alone can refuse it. Where links are not supported, the
// linked file counts as not found.
test.each<[string, object, string, string]>([
  ["an empty path", { filePath: " " }, "invalid_input", "filePath 必须是非空字符串"],
  ["another scope", { scope: "some" }, "invalid_input", "scope 必须是 overview、page 或 all"],
  ["a page without its scope", { scope: "overview", page: 2 }, "invalid_page", "page 只能与 scope=page 一起使用"],
  ["a scope without its page", { scope: "page" }, "invalid_page", "scope=page 时 page 必须是从 1 开始的整数"],
  ["a file outside", { filePath: "../private.txt" }, "unauthorized_path", "文件不在当前 Agent 已授权的目录内"],
  [
    "a link that leads outside",
    { filePath: "link.txt" },
    ...(knowsLinks
      ? (["unauthorized_path", "文件不在当前 Agent 已授权的目录内"] as const)
      : (["file_not_found", "文件不存在或无法访问："] as const)),
  ],
  ["a key below the folder", { filePath: ".ssh/id.txt" }, "unauthorized_path", "文件不在当前 Agent 已授权的目录内"],
  ["a name that two files have", { filePath: "two.png" }, "file_not_found", "文件不存在或无法访问："],
  ["a folder", { filePath: "out" }, "unsupported_file_type", "预览路径必须指向普通文件"],
  ["an old format", { filePath: "old.doc" }, "unsupported_file_type", "旧版二进制 Office 格式"],
  ["a program", { filePath: "tool.exe" }, "unsupported_file_type", "没有可用的渲染器"],
])("%s is refused", async (_, request, code, message) => {
  const outcome = await inspect(request);
  // `toEqual` compares the whole outcome, so each of these refusals must also say that a retry is
  // pointless.
  expect(outcome).toEqual({ error: { code, message: expect.stringContaining(message) as string, retryable: false } });
});

// The default `page.html` is relative, so an empty `cwd` is enough to be refused before any
// lookup.
test("a relative path needs a folder to begin in", async () => {
  expect(await inspect({}, { cwd: "" })).toMatchObject({
    error: { message: "当前会话没有可解析相对路径的 Agent 工作目录" },
  });
});

test("a text in GBK is read as it was written", async () => {
  // These bytes are not valid UTF-8, so the test fails if the encoding is not recognised.
  writeFileSync(join(cwd, "旧.txt"), iconv.encode("季度报告", "gbk"));
  expect(await inspect({ filePath: "旧.txt" })).toMatchObject({ content: { text: "季度报告" } });
});

test("text, pictures and whether the file is another one now", async () => {
  const first = await inspect({});
  if ("error" in first) throw new Error(first.error.message);
  // The size counts bytes: 4 for the opening tag, 3 for each of the two characters and 5 for the
  // closing tag make 15.
  expect(first).toMatchObject({
    file: { name: "page.html", kind: "html", size: 15 },
    content: { text: "<h1>你好</h1>", truncated: false },
    visual: { scope: "overview", images: [picture] },
  });
  const { revision } = first.file;
  expect(await inspect({ previousRevision: revision })).toMatchObject({ changedSincePreviousRevision: false });
  // The new text is also 15 bytes long, so a revision resting on size alone would miss the change.
  writeFileSync(join(cwd, "page.html"), "<h1>再见</h1>");
  expect(await inspect({ previousRevision: revision })).toMatchObject({ changedSincePreviousRevision: true });

  // Visual mode returns no text, yet the renderer must receive the markdown, cut from 50,001 to
  // 50,000 characters.
  await inspect({ filePath: "notes.md", mode: "visual" });
  expect(render).toHaveBeenLastCalledWith(expect.objectContaining({ kind: "markdown", text: "字".repeat(50_000) }));
  const corrected = await inspect({ filePath: "chart.png" });
  expect(corrected).toMatchObject({ warnings: [expect.stringContaining(`纠正为 ${join(cwd, "out/chart.png")}。`)] });
});

test.each<[string, () => AgentPreviewResult, object]>([
  ["no picture", () => ({ images: [] }), { code: "renderer_failed", retryable: true }],
  [
    "too many pictures",
    () => ({ images: Array.from({ length: 81 }, () => picture) }),
    { code: "render_budget_exceeded", message: "视觉预览图片数量超过限制" },
  ],
  [
    "a file that changes meanwhile",
    () => {
      // This runs inside `render`, after the first revision was taken and before the second, which
      // is the very gap the inspection has to notice.
      writeFileSync(join(cwd, "page.html"), "new");
      return { images: [picture] };
    },
    { code: "file_changed_during_inspection", retryable: true },
  ],
])("%s is a failure", async (_, draw, error) => {
  // Replaces the stub for one call; the next render is back to the single picture.
  render.mockImplementationOnce(async () => draw());
  expect(await inspect({})).toMatchObject({ error });
});

test("the tools: slides come from the person's viewer, and one answer holds only so much", async () => {
  // Fourteen slides are two more than the twelve pictures that the assertions below allow in one
  // answer.
  const images = Array.from({ length: 14 }, (_, index) => ({ ...picture, page: index + 1 }));
  const viewer = {
    open: vi.fn(async () => ({ slideCount: 14, currentSlide: 2 }) as never),
    inspect: vi.fn(async () => ({ slideCount: 14, images }) as never),
  };
  // One of the two roots does not exist. The viewer is expected to get `cwd` as its sole base
  // path, so the missing root has to drop out.
  const tools = createPreviewTools(place({ allowedRoots: [cwd, join(folder, "none")] }), { ...ports(), viewer });
  // Finds a tool by name and flattens its answer to strings, with a marker in place of each
  // picture so that they can be counted.
  const run = async (name: string, input: Record<string, unknown>) => {
    const { content } = await tools
      .find((tool) => tool.name === name)!
      .run(input, { toolUseId: "t", signal: new AbortController().signal });
    return content.map((part) => (part.type === "text" ? part.text : "<picture>"));
  };

  expect(await run("open_file_preview", { filePath: "deck.pptx" })).toEqual([
    expect.stringMatching(
      /^Riziro 正式文件预览已就绪：deck\.pptx，14 页，revision sha256:[0-9a-f]{64}。 当前页：2，缩放：unknown。$/,
    ),
  ]);
  expect(viewer.open).toHaveBeenCalledWith(
    expect.objectContaining({ filePath: join(cwd, "deck.pptx"), basePaths: [cwd], readOnly: true }),
  );
  // Opening a forbidden deck rejects, whereas `inspectPreviewFile` answers with an error object.
  await expect(run("open_file_preview", { filePath: ".ssh/deck.pptx" })).rejects.toThrow("已授权的目录");

  const slides = await run("inspect_file_preview", { filePath: "deck.pptx", scope: "all" });
  // Twelve of the fourteen pictures come back. The first text part names files up to slide 12 but
  // still gives the total of 14, and the last part says that the answer was cut.
  expect(slides.filter((part) => part === "<picture>")).toHaveLength(12);
  expect(slides[0]).toContain('"filename": "deck.pptx-slide-12.png"');
  expect(slides[0]).toContain('"totalImages": 14');
  expect(slides.at(-1)).toContain("本次仅返回前 12/14 张图片");
  // Slides are not rendered by `inspect_preview`; its answer sends the agent to the viewer tool
  // instead.
  expect(await run("inspect_preview", { filePath: "deck.pptx" })).toEqual([
    expect.stringContaining("PPTX 请使用 open_file_preview"),
  ]);
});

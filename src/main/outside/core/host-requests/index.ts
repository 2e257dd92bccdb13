/**
 * A Core's agents may need what only the person's desktop has: clipboard, browser, previews. The Core asks for it, and is
 * served for runs that this desktop has heard begin and not end. Each request is carried out once.
 */
import { stat } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { findTool, type AgentTool, type ToolOutcome } from "@riziro/agent-core/contract";
import { isRecord, messageOf, textsIn } from "@riziro/shared";
import type { HostRequest, HostResponse } from "@riziro/shared/core";
import type { PreviewRequest } from "@riziro/shared/messages";
import { getPreviewCapability } from "@riziro/shared/preview";
import type { StagedFile, StagedFiles } from "../files/staged-files";
import { contentOf } from "./content";
import { readPreviewOptions } from "./preview-options";

interface HostRequestPorts {
  coreId: string;
  /**
   * Asked several times for one request, so it must tell how things stand at that moment.
   */
  isBoundRun(sessionId: string, runId: string): boolean;
  /** As pages call it. */
  pageNameOf(sessionId: string): string;
  stagedFiles: Pick<StagedFiles, "stage">;
  /** What agents have here, in a session that works in this folder. */
  toolsFor(place: { sessionId: string; cwd: string }): readonly AgentTool[];
  show(request: PreviewRequest): void;
  /** Rejects unless the person lets this Core use clipboard and browser. It may have to ask them. */
  assertLent(): Promise<void>;
}

/**
 * Holds for each tool called through outcomeOf, clipboard and previews included.
 */
const LONGEST_BROWSER_CALL_MS = 120_000;
/**
 * In bytes of UTF-8, not in characters.
 */
const LARGEST_CLIPBOARD_TEXT = 1024 * 1024;
const MOST_REQUESTS = 10_000;

export function createHostRequests(ports: HostRequestPorts) {
  // Ids stay here after success and failure alike, so another attempt needs a new id. Nothing is
  // removed: after 10,000 ids this handler refuses all further requests, and a new one has to be
  // created.
  const seen = new Set<string>();

  /** Asked again after each wait: the run may have ended meanwhile. */
  function assertBound({ coreId, requestId, sessionId, runId }: HostRequest): void {
    // An empty id fails here before isBoundRun is asked.
    const isOurs = coreId === ports.coreId && requestId && sessionId && runId && ports.isBoundRun(sessionId, runId);
    if (!isOurs) throw new Error("宿主请求与当前 Core 连接或运行不匹配");
  }

  async function serve(request: HostRequest): Promise<unknown> {
    const { requestId, sessionId, operation, payload } = request;
    assertBound(request);
    // Nothing is awaited between this check and the adding below, so two requests with the same id
    // cannot both pass. A request for a run that is not bound was refused above and uses up no id;
    // one with an invalid payload does.
    if (seen.has(requestId)) throw new Error("宿主请求已执行或正在执行");
    if (seen.size >= MOST_REQUESTS) throw new Error("宿主连接请求额度已满，请重新连接");
    seen.add(requestId);
    if (!isRecord(payload)) throw new Error("宿主请求内容无效");

    // Called only by the operations that bring a file, since it throws when the payload has no
    // valid content.
    const stage = async (): Promise<StagedFile> => {
      const { name, bytes } = contentOf(payload.content);
      const file = await ports.stagedFiles.stage(ports.coreId, sessionId, name, bytes);
      assertBound(request);
      return file;
    };
    // Failures of the tool become exceptions here, so callers see only outcomes that succeeded.
    // The folder stays empty for clipboard and browser, which work on no staged file.
    const outcomeOf = async (toolName: string, input: object, cwd = "") => {
      const tool = findTool(ports.toolsFor({ sessionId: ports.pageNameOf(sessionId), cwd }), toolName);
      if (!tool) throw new Error(`桌面没有这个工具: ${toolName}`);
      const signal = AbortSignal.timeout(LONGEST_BROWSER_CALL_MS);
      // Input that does not fit the tool's schema throws before the tool runs. The signal tells
      // the tool that its time is up; to stop is then the tool's part.
      const { isError, ...outcome } = await tool.run(tool.input.parse(input), { toolUseId: requestId, signal });
      if (isError) throw new Error(textsIn(outcome.content).join("\n"));
      return outcome;
    };
    const callLent = async (toolName: string, input: object) => {
      await ports.assertLent();
      // The person may have taken a while to answer, and the tool must not act for a run that
      // ended meanwhile.
      assertBound(request);
      return dataOf(await outcomeOf(toolName, input));
    };
    // A missing, empty or overlong tab id is left out and does not fail the request.
    const tabId = isShortText(payload.tabId) ? { tabId: payload.tabId } : {};

    switch (operation) {
      case "clipboard.write": {
        const { text } = payload;
        if (typeof text !== "string" || Buffer.byteLength(text) > LARGEST_CLIPBOARD_TEXT) {
          throw new Error("剪贴板文本无效或过大");
        }
        return callLent("clipboard_write_text", { text });
      }
      case "browser.invoke": {
        const { tool, input } = payload;
        // Keeps this operation to browser tools: toolsFor may list others, such as
        // clipboard_write_text, which findTool would otherwise find.
        if (!isShortText(tool) || !/^Browser\w+$/.test(tool)) throw new Error("浏览器工具名无效");
        if (!isRecord(input)) throw new Error("浏览器工具参数无效");
        return callLent(tool, input);
      }
      case "browser.preview":
        // The file is staged before assertLent is called, so invalid content is refused without
        // asking the person.
        return callLent("BrowserPreviewOpen", { filePath: (await stage()).filePath, ...tabId });
      case "preview.open": {
        const { filePath, sha256 } = await stage();
        // The staged file's own folder serves as the working folder, for the tools as well as for
        // the viewer.
        const cwd = dirname(filePath);
        const { agentOpen, hostReadyReceipt, reason } = getPreviewCapability(filePath);
        if (!agentOpen) throw new Error(reason ?? "该格式无法在 Riziro 预览中打开。");
        // Only this viewer says when it is ready.
        if (hostReadyReceipt) return outcomeOf("open_file_preview", { filePath }, cwd);
        const shown = { requestId, sessionId: ports.pageNameOf(sessionId), filePath, revision: `sha256:${sha256}` };
        // This does not wait for the viewer: the answer below says that the file was handed over,
        // not that it is on the screen.
        ports.show({ type: "preview_requested", ...shown, basePaths: [cwd], readOnly: true });
        return openedOutcome(filePath, sha256);
      }
      // Nothing is lent here, so assertLent is not called; the tool gets the staged copy.
      case "preview.inspect": {
        const { filePath } = await stage();
        const { page, scope, previousRevision, mode } = readPreviewOptions(payload.options);
        const cwd = dirname(filePath);
        if (getPreviewCapability(filePath).hostReadyReceipt) {
          return outcomeOf("inspect_file_preview", { filePath, page, scope }, cwd);
        }
        // Only this tool is given the previous revision and the mode; the one above takes page and
        // scope alone.
        return outcomeOf("inspect_preview", { filePath, page, scope, previousRevision, mode }, cwd);
      }
      default:
        throw new Error("不支持的宿主操作");
    }
  }

  return async (request: HostRequest): Promise<HostResponse> => {
    const { coreId, sessionId, runId, requestId } = request;
    const answer = { coreId, sessionId, runId, requestId };
    try {
      const value = await serve(request);
      // The run may have ended while the tool worked. Its effect remains, but the Core gets a
      // refusal in place of the value.
      assertBound(request);
      return { ...answer, ok: true, value };
    } catch (error) {
      // Failures are answered and not thrown, with the same four ids, so that the Core can match
      // them to its request.
      return { ...answer, ok: false, error: messageOf(error) };
    }
  };
}

const isShortText = (value: unknown): value is string =>
  typeof value === "string" && value.length > 0 && value.length <= 200;

/** What a tool has said as data. */
function dataOf({ content, details }: ToolOutcome): unknown {
  // Details win over the text. Without them, text that is JSON becomes its value, so "12" gives
  // the number 12, while "done" does not parse and stays a string.
  if (details !== undefined) return details;
  const text = textsIn(content).join("\n");
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** In the words of the tools, which do not wait for this viewer. */
async function openedOutcome(filePath: string, sha256: string): Promise<ToolOutcome> {
  const { kind, human: renderer, fidelity } = getPreviewCapability(filePath);
  // Rejects if the staged file is gone by now, and the request then fails although the viewer was
  // already told.
  const { size, mtime } = await stat(filePath);
  const revision = `sha256:${sha256}`;
  const name = basename(filePath);
  const note = fidelity === "degraded" ? "（降级预览：排版可能不完整）" : "";
  const file = { name, kind, size, modifiedAt: mtime.toISOString(), revision };
  return {
    content: [{ type: "text", text: `已在 Riziro 预览中打开：${name}${note}，revision ${revision}。` }],
    details: { file, renderer, fidelity, opened: true },
  };
}

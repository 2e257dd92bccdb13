/** Looks at a file for an agent: its facts, its text, and pictures of its pages. A failure is an answer, too. */
import { readFile, stat } from "node:fs/promises";
import { basename, extname, isAbsolute } from "node:path";
import { writtenPath } from "@riziro/storage/files";
import { encodingOfText } from "@riziro/shared/text-encoding";
import { AGENT_PREVIEW_LIMITS } from "@riziro/shared/limits";
import type { AgentPreviewResult, AgentPreviewTask, PreviewScope } from "@riziro/shared/messages";
import { getPreviewCapability, type PreviewKind } from "@riziro/shared/preview";
import {
  existing,
  NOT_A_FILE,
  NOT_AUTHORIZED,
  onlyFileNamed,
  reachOf,
  type AgentPlace,
  type SafetyCheck,
} from "./reach";
import { InspectionError } from "./inspection-error";
import { revisionOf } from "./revision";

const modes = ["content", "visual", "both"] as const;
const scopes: readonly PreviewScope[] = ["overview", "page", "all"];
type InspectionMode = (typeof modes)[number];

export interface InspectionRequest {
  filePath: string;
  mode?: InspectionMode | undefined;
  scope?: PreviewScope | undefined;
  page?: number | undefined;
  /** As an earlier inspection answered it. */
  previousRevision?: string | undefined;
}

interface FileFacts {
  name: string;
  kind: PreviewKind;
  size: number;
  modifiedAt: string;
  revision: string;
}

export interface Inspection {
  file: FileFacts;
  changedSincePreviousRevision?: boolean;
  content?: { text: string; truncated: boolean };
  visual?: { scope: PreviewScope; page?: number; images: AgentPreviewResult["images"] };
  warnings?: string[];
}

export type InspectionOutcome = Inspection | { error: { code: string; message: string; retryable: boolean } };

/**
 * `sourceUrl` is left out because the caller knows a path, not an address; `render` in `index.ts`
 * derives the one from the other.
 */
export type RenderRequest = Omit<AgentPreviewTask, "id" | "sourceUrl"> & { filePath: string };

export interface InspectionPorts {
  safetyCheck: SafetyCheck;
  /** Text out of PDF and Office files. */
  extractText(path: string): Promise<string>;
  render(request: RenderRequest): Promise<AgentPreviewResult>;
}

/**
 * Runs the inspection and turns whatever it throws into an `error` outcome, so callers tell the
 * two results apart by the `error` key. Errors that are not an `InspectionError` become
 * `renderer_failed` and retryable, except for the text-too-long message, which becomes
 * `render_budget_exceeded`.
 */
export async function inspectPreviewFile(
  request: InspectionRequest,
  place: AgentPlace,
  ports: InspectionPorts,
): Promise<InspectionOutcome> {
  try {
    return await inspect(request, place, ports);
  } catch (error) {
    const { code, message, retryable } = InspectionError.from(error);
    return { error: { code, message, retryable } };
  }
}

/**
 * The order matters: the request is checked before the disk is touched, the path is found and
 * authorised before its type is judged, and the revision is taken before reading and rendering so
 * that it can be compared afterwards.
 */
async function inspect(request: InspectionRequest, place: AgentPlace, ports: InspectionPorts): Promise<Inspection> {
  checkRequest(request);
  const { path, correction } = await findFile(request.filePath, place, ports.safetyCheck);
  const name = basename(path);
  const { kind, agentInspect, reason } = getPreviewCapability(path);
  if (agentInspect === null || kind === "unknown") {
    throw new InspectionError("unsupported_file_type", reason ?? `暂不支持预览此文件类型: ${name}`);
  }
  const file = await factsOf(path, kind);

  const { previousRevision, page } = request;
  // The text of a programme says all that there is to see.
  const mode = request.mode ?? (agentInspect === "content" ? "content" : kind === "image" ? "visual" : "both");
  const scope = request.scope ?? "overview";
  // Stays undefined in visual mode, and also for kinds that have no text to read, such as most
  // images.
  const content = mode === "visual" ? undefined : await readContent(path, kind, ports);
  // A markdown render carries its text along, already cut to the limit. In visual mode that text
  // is read just for the renderer and does not appear in the answer, because `content` stays
  // undefined.
  const picture =
    mode === "content"
      ? undefined
      : await ports.render({
          filePath: path,
          fileName: name,
          kind,
          scope,
          ...(page !== undefined && { page }),
          ...(kind === "markdown" && { text: (content ?? (await readContent(path, kind, ports)))?.text ?? "" }),
        });
  if (picture) checkPictures(picture);
  // A file deleted meanwhile makes this undefined, which differs from the first revision and so
  // counts as a change. Without the comparison, text and pictures could come from two different
  // states of the file.
  const revision = await revisionOf(path).catch(() => undefined);
  if (revision !== file.revision) {
    const message = "文件在检查期间发生变化，请重新调用 inspect_preview";
    throw new InspectionError("file_changed_during_inspection", message, true);
  }
  // The path correction travels as a warning after the renderer's own, so the agent learns which
  // file was really inspected.
  const warnings = [...(picture?.warnings ?? []), ...(correction ? [correction] : [])];
  // Optional parts are spread in, so a part that does not apply is an absent key, not one holding
  // undefined.
  return {
    file,
    ...(previousRevision !== undefined && { changedSincePreviousRevision: previousRevision !== file.revision }),
    ...(content && { content }),
    ...(picture && { visual: { scope, ...(page !== undefined && { page }), images: picture.images } }),
    ...(warnings.length > 0 && { warnings }),
  };
}

function checkRequest({ filePath, mode, scope, page }: InspectionRequest): void {
  const invalid = (message: string) => new InspectionError("invalid_input", message);
  if (typeof filePath !== "string" || !filePath.trim()) throw invalid("filePath 必须是非空字符串");
  if (mode !== undefined && !modes.includes(mode)) throw invalid("mode 必须是 content、visual 或 both");
  if (scope !== undefined && !scopes.includes(scope)) throw invalid("scope 必须是 overview、page 或 all");
  // Refuses a missing page as well as 0, 1.5 and NaN; pages count from 1.
  if (scope === "page" && !(Number.isInteger(page) && page! >= 1)) {
    throw new InspectionError("invalid_page", "scope=page 时 page 必须是从 1 开始的整数");
  }
  // A page without any scope is refused too, since an undefined scope is not `page`, although it
  // later defaults to `overview`.
  if (scope !== "page" && page !== undefined) {
    throw new InspectionError("invalid_page", "page 只能与 scope=page 一起使用");
  }
}

async function findFile(
  wanted: string,
  place: AgentPlace,
  safetyCheck: SafetyCheck,
): Promise<{ path: string; correction?: string }> {
  const { cwd } = place;
  // An absolute path passes even without a working folder; a relative one would have nothing to
  // start from.
  if (!isAbsolute(wanted) && !cwd.trim()) {
    throw new InspectionError("unauthorized_path", "当前会话没有可解析相对路径的 Agent 工作目录");
  }
  const asked = writtenPath(cwd, wanted);
  const named = await existing(asked);
  // A path that does not exist gets a second chance by its file name inside `cwd`. Asked for
  // `chart.png` where just `out/chart.png` exists, this yields the latter; with `a/two.png` and
  // `b/two.png`, asking for `two.png` yields nothing. Without a working folder there is no search.
  const path = named ?? (cwd.trim() ? await onlyFileNamed(asked, cwd) : undefined);
  const reach = await reachOf(place, safetyCheck);
  if (!path) throw new InspectionError("file_not_found", `文件不存在或无法访问：${asked}`);
  // The check is on the path that was found, so a corrected path must lie within reach like a
  // named one.
  if (!reach.holds(path)) throw new InspectionError("unauthorized_path", NOT_AUTHORIZED);
  if (!(await stat(path)).isFile()) throw new InspectionError("unsupported_file_type", NOT_A_FILE);
  if (named) return { path };
  return {
    path,
    correction: `模型给出的路径不存在（${wanted}）；已按当前会话目录内唯一同名文件纠正为 ${path}。后续请直接逐字复制 <attached_files> 给出的路径。`,
  };
}

/**
 * Takes the facts and the revision against which the end of the inspection is compared. A failing
 * `stat` or revision is reported as `file_not_found`, by name alone.
 */
async function factsOf(path: string, kind: PreviewKind): Promise<FileFacts> {
  const name = basename(path);
  const unreadable = () => new InspectionError("file_not_found", `文件不存在或无法读取: ${name}`);
  const { size, mtime } = await stat(path).catch(() => Promise.reject(unreadable()));
  // Checked before the revision is taken, so an oversized file costs no more than a `stat`. A file
  // of exactly the limit passes.
  if (size > AGENT_PREVIEW_LIMITS.maxFileBytes) {
    const most = Math.round(AGENT_PREVIEW_LIMITS.maxFileBytes / 1024 ** 2);
    throw new InspectionError("file_too_large", `文件超过 ${most}MB 大小限制`);
  }
  const revision = await revisionOf(path).catch(() => Promise.reject(unreadable()));
  return { name, kind, size, modifiedAt: mtime.toISOString(), revision };
}

/**
 * Falls back to UTF-8 when no encoding is recognised. The decoder is not fatal, so malformed bytes
 * become replacement characters instead of an exception.
 */
const decoded = (bytes: Buffer) => new TextDecoder(encodingOfText(bytes) ?? "utf-8").decode(bytes);

async function readContent(
  path: string,
  kind: PreviewKind,
  { extractText }: Pick<InspectionPorts, "extractText">,
): Promise<Inspection["content"]> {
  // SVG is picked out by its extension, in either case, so its source is read whatever kind it
  // has.
  const isText = ["text", "markdown", "html"].includes(kind) || extname(path).toLowerCase() === ".svg";
  const isDocument = ["pdf", "document", "spreadsheet"].includes(kind);
  if (!isText && !isDocument) return undefined;
  const text = isText ? decoded(await readFile(path)) : await extractText(path);
  const most = AGENT_PREVIEW_LIMITS.maxTextChars;
  // The limit counts UTF-16 units, not bytes. With a limit of 50,000, a text of 50,001 characters
  // loses its last one and is marked truncated, while one of 50,000 is whole.
  return { text: text.slice(0, most), truncated: text.length > most };
}

/**
 * Holds the renderer to its budget. No picture at all may be a passing failure and can be retried;
 * too many or too large pictures would come out the same again, so those errors are not retryable.
 */
function checkPictures({ images }: AgentPreviewResult): void {
  const { maxImagesPerRequest, maxPayloadBytes } = AGENT_PREVIEW_LIMITS;
  if (images.length === 0) throw new InspectionError("renderer_failed", "预览 renderer 未返回视觉图片", true);
  if (images.length > maxImagesPerRequest) {
    throw new InspectionError("render_budget_exceeded", "视觉预览图片数量超过限制");
  }
  // Four base64 characters hold three bytes, so `AAAA` counts as 3. Padding is counted as data,
  // which puts the sum at most two bytes too high for each picture.
  const bytes = images.reduce((sum, { data }) => sum + Math.floor(data.length * 0.75), 0);
  if (bytes > maxPayloadBytes) throw new InspectionError("render_budget_exceeded", "视觉预览图片数据超过限制");
}

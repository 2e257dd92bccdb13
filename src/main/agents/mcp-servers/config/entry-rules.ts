/** What may stand in the description of a server, in the words that a person reads when it does not. */
import { isAbsolute } from "node:path";
import { isRecord } from "@riziro/shared";
import type { McpServerEntry } from "@riziro/shared/messages";

const OF_ALL = ["type", "enabled", "externalStatePaths"];
/**
 * Each kind of server has its own list, so a url on a stdio server is refused as an unsupported
 * field.
 */
const OF_PROGRAMS = [...OF_ALL, "command", "args", "env", "timeout"];
const OF_ADDRESSES = [...OF_ALL, "url", "headers"];

const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((one) => typeof one === "string");
/**
 * Values with a NUL character are refused, since an environment variable cannot hold one.
 */
const isTextMap = (value: unknown) =>
  isRecord(value) && Object.values(value).every((one) => typeof one === "string" && !one.includes("\0"));
const hasText = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";

/**
 * The extra fields are merely allowed by name; their values are not checked. Throws the first
 * fault found.
 */
export function assertServerEntry(entry: unknown, extraFields: readonly string[] = []): void {
  const fault = faultOf(entry, extraFields);
  if (fault) throw new Error(fault);
}

export const isServerEntry = (entry: unknown): entry is McpServerEntry => faultOf(entry, []) === undefined;

/**
 * Gives the text of the first fault, or undefined for a good entry. The type decides which fields
 * are checked.
 */
function faultOf(entry: unknown, extraFields: readonly string[]): string | undefined {
  if (!isRecord(entry) || typeof entry.enabled !== "boolean") return "MCP 配置必须包含布尔启用状态";
  const { type, externalStatePaths, command, args, env, timeout, url, headers } = entry;
  if (externalStatePaths !== undefined && !isStatePathList(externalStatePaths)) {
    return "外部状态路径必须是绝对路径字符串列表";
  }
  const hasOthers = (fields: readonly string[]) =>
    Object.keys(entry).some((name) => !fields.includes(name) && !extraFields.includes(name));
  if (type === "stdio") {
    if (hasOthers(OF_PROGRAMS)) return "stdio 配置包含不支持的字段";
    if (!hasText(command)) return "stdio 启动命令不能为空";
    if (args !== undefined && !isTextList(args)) return "命令参数必须是字符串列表";
    if (env !== undefined && !isTextMap(env)) return "环境变量必须是有效的字符串键值对";
    // Number.isFinite converts nothing, so "5" is refused along with NaN and Infinity.
    if (timeout !== undefined && !(Number.isFinite(timeout) && (timeout as number) > 0)) {
      return "启动超时必须是大于零的有限数值";
    }
    return undefined;
  }
  if (type !== "http" && type !== "sse") return "仅支持 stdio、HTTP 和 SSE 传输";
  if (hasOthers(OF_ADDRESSES)) return "远程 MCP 配置包含不支持的字段";
  // URL.parse gives null for an unreadable address; the empty protocol then fails the pattern, as
  // "ftp:" does.
  if (!hasText(url) || !/^https?:$/.test(URL.parse(url.trim())?.protocol ?? "")) {
    return "服务地址必须是有效的 HTTP 或 HTTPS URL";
  }
  if (headers !== undefined && !isTextMap(headers)) return "请求头必须是有效的字符串键值对";
  return undefined;
}

/**
 * The list check has to come first, because isAbsolute throws on anything but a string. An empty
 * list passes.
 */
const isStatePathList = (value: unknown) =>
  isTextList(value) && value.every((path) => isAbsolute(path) && !path.includes("\0"));

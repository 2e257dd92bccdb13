/** Which descriptions of a tool can be used. They come from pages and from a file that people edit. */
import { isRecord } from "@riziro/shared";
import type { ChatToolMeta } from "@riziro/shared/messages";
import { builtInTools } from "./built-in-tools";
import { checkedMethod } from "./http-tool";
import { assertFixedHost } from "./templates";

const taken = new Set([...builtInTools].flatMap(([{ id }, { name }]) => [id, name]));

/** What every protocol accepts as the name of a function, and no built-in tool has taken. */
export const isCustomToolId = (id: unknown): id is string =>
  isText(id) && /^[A-Za-z_][\w-]{0,63}$/.test(id) && !taken.has(id);

/** Such a tool can be shown and offered. Whether its request can be made turns out when it is called. */
export function isCustomTool(value: unknown): value is ChatToolMeta {
  if (!isRecord(value)) return false;
  const { id, name, description, params = [], systemPromptAppend = "", httpConfig } = value;
  return (
    isCustomToolId(id) &&
    [name, description, systemPromptAppend].every(isText) &&
    Array.isArray(params) &&
    params.every((param) => isRecord(param) && isText(param["name"])) &&
    (httpConfig === undefined || isHttpConfig(httpConfig))
  );
}

function isHttpConfig(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const { method, urlTemplate, headers = {}, bodyTemplate = "", resultPath = "" } = value;
  return isRecord(headers) && [method, urlTemplate, bodyTemplate, resultPath, ...Object.values(headers)].every(isText);
}

/** A new tool is refused for everything that would make each of its calls fail. */
export function checkedNewTool(tool: ChatToolMeta): ChatToolMeta {
  if (!isCustomToolId(tool?.id)) {
    throw new Error("工具 ID 须以字母开头，只含字母、数字、下划线和连字符，不超过 64 个字符，且不能与内置工具相同");
  }
  if (!isCustomTool(tool)) throw new Error("工具的定义不完整");
  if (!tool.httpConfig) throw new Error(`工具 ${tool.id} 缺少 HTTP 配置`);
  checkedMethod(tool.httpConfig.method);
  assertFixedHost(tool.httpConfig.urlTemplate);
  return { ...tool, category: "custom" };
}

const isText = (value: unknown): value is string => typeof value === "string";

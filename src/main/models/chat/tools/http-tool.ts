/** Tools that a person made out of an address: the model's arguments go out, and the answer comes back as text. */
import { askService, type HttpClient } from "@riziro/desktop/network";
import type { ModelToolDefinition } from "@riziro/model-client";
import { shortened } from "@riziro/shared";
import type { ChatToolMeta } from "@riziro/shared/messages";
import { fillBody, fillUrl } from "./templates";

export type HttpConfig = NonNullable<ChatToolMeta["httpConfig"]>;

const METHODS = ["GET", "POST", "PUT", "PATCH", "DELETE"] as const;
const PARAMETER_TYPES = new Set(["string", "number", "integer", "boolean", "array", "object"]);
const SECRET_HEADER = /auth|key|token|secret|cookie|password/;
/** More would not fit into most models, and every later step of the reply sends it again. */
const LONGEST_RESULT = 80_000;
const LONGEST_REFUSAL = 2_000;

/**
 * The id becomes the function's name, which is how a later call finds this tool again. A type that
 * is not in the set is offered as "string".
 */
export function defineHttpTool({ id, description, params = [] }: ChatToolMeta): ModelToolDefinition {
  const properties = params.map(({ name, type, description }) => [
    name,
    {
      type: PARAMETER_TYPES.has(type) ? type : "string",
      description,
      // Providers refuse a list that does not say of what.
      ...(type === "array" && { items: { type: "string" } }),
    },
  ]);
  const required = params.filter((param) => param.required).map(({ name }) => name);
  const parameters = { type: "object", properties: Object.fromEntries(properties), required };
  return { name: id, description, parameters };
}

/**
 * Any case is accepted: "post" gives "POST", while "HEAD" throws.
 */
export function checkedMethod(written: string): (typeof METHODS)[number] {
  const method = METHODS.find((known) => known === written.toUpperCase());
  if (!method) throw new Error(`不支持的请求方法: ${written}`);
  return method;
}

export async function runHttpTool(
  http: HttpClient,
  config: HttpConfig,
  args: Record<string, unknown>,
  signal: AbortSignal,
): Promise<string> {
  const { urlTemplate, bodyTemplate, resultPath } = config;
  const method = checkedMethod(config.method);
  // Lower-case names let a person's "Content-Type" replace the default below; otherwise both would
  // stand side by side.
  const own = Object.entries(config.headers ?? {}).map(([name, value]) => [name.toLowerCase(), value] as const);
  const headers = { "content-type": "application/json", ...Object.fromEntries(own) };
  const takesBody = method !== "GET" && method !== "DELETE";
  // The content type decides how arguments are escaped, so it has to be settled first. GET and
  // DELETE drop a body template.
  const body = takesBody && bodyTemplate ? fillBody(bodyTemplate, args, headers["content-type"]) : undefined;
  // Without the word before it, as in "Bearer …".
  const secrets = own.flatMap(([name, value]) => (SECRET_HEADER.test(name) && /\S{6,}$/.exec(value.trim())) || []);

  // Of "Bearer abc12345" the list holds "abc12345"; a last word under six characters is left out.
  // `fillUrl` throws on a bad address before anything is sent.
  const answer = await askService(http, { url: fillUrl(urlTemplate, args), method, headers, body, signal }, secrets);
  if (!answer.isSuccess) throw new Error(`HTTP ${answer.status}: ${cut(answer.text, LONGEST_REFUSAL)}`);
  // Parsing a text that is cut off, empty or not JSON could throw, so it goes back as text, and
  // `resultPath` has no effect on it.
  if (!answer.isJson || !answer.isComplete || answer.text === "") return cut(answer.text, LONGEST_RESULT);
  const whole: unknown = JSON.parse(answer.text);
  // Only undefined falls back to the whole answer; a null at the path is a result and goes back as
  // "null".
  const found = resultPath ? valueAt(whole, resultPath) : undefined;
  const result = found === undefined ? whole : found;
  return cut(typeof result === "string" ? result : JSON.stringify(result, undefined, 2), LONGEST_RESULT);
}

/** A path is written "items.0.name" or "items[0].name". */
function valueAt(whole: unknown, path: string): unknown {
  let part = whole;
  // "items[0].name" splits into "items", "0", "" and "name", and the filter drops the blank.
  for (const key of path.split(/[.[\]]/).filter(Boolean)) {
    // Own keys only, so "constructor" leads nowhere on a plain object.
    if (typeof part !== "object" || part === null || !Object.hasOwn(part, key)) return undefined;
    part = (part as Record<string, unknown>)[key];
  }
  return part;
}

const cut = (text: string, longest: number) => shortened(text, longest, `\n\n[内容过长，已截断至 ${longest} 字符]`);

/** A server as it is typed into the form, and as it is stored. */
import { startLimitMs, storedStartLimit } from "@riziro/shared/mcp-servers";
import type { McpServerTestResult, ShownMcpEntry } from "@riziro/shared/messages";
import { readTypedNumber } from "../../lib/typed-number";

export interface ServerValues {
  name: string;
  type: ShownMcpEntry["type"];
  enabled: boolean;
  command: string;
  /** With commas between them. */
  args: string;
  /** `NAME=value`, one a line. */
  env: string;
  timeout: string;
  url: string;
  /** `Name: value`, one a line. */
  headers: string;
}

/** Stands for a value that is stored and that no page gets. */
export const STORED_VALUE = "••••••";

const EMPTY: ServerValues = {
  name: "",
  type: "stdio",
  enabled: true,
  command: "",
  args: "",
  env: "",
  timeout: "",
  url: "",
  headers: "",
};

type Pairs = Record<string, string | null>;

const asLines = (pairs: Pairs = {}, separator: string) =>
  Object.entries(pairs)
    .map(([name, value]) => `${name}${separator}${value ?? STORED_VALUE}`)
    .join("\n");

export function valuesOf(name: string, entry: ShownMcpEntry): ServerValues {
  const { type, enabled } = entry;
  if (entry.type !== "stdio") {
    return { ...EMPTY, name, type, enabled, url: entry.url, headers: asLines(entry.headers, ": ") };
  }
  return {
    ...EMPTY,
    name,
    type,
    enabled,
    command: entry.command,
    args: entry.args?.join(", ") ?? "",
    env: asLines(entry.env, "="),
    timeout: entry.timeout === undefined ? "" : String(startLimitMs(entry.timeout) / 1000),
  };
}

export const emptyValues = (): ServerValues => EMPTY;

function pairsIn(text: string, separator: "=" | ":"): Pairs {
  const pairs: Pairs = {};
  for (const line of text.split("\n")) {
    const place = line.indexOf(separator);
    const name = line.slice(0, Math.max(place, 0)).trim();
    const value = line.slice(place + 1).trim();
    if (name) pairs[name] = value === STORED_VALUE ? null : value;
  }
  return pairs;
}

function secondsIn(text: string): number | undefined {
  const seconds = readTypedNumber(text.replace(/s$/i, ""), "秒");
  return seconds !== undefined && seconds > 0 ? seconds : undefined;
}

/** Why the text could not be stored whole, which would lose something without a word. */
export function faultIn({ type, env, headers, timeout }: ServerValues): string | undefined {
  if (type === "stdio" && timeout.trim() && !secondsIn(timeout)) return "启动超时要写成秒数";
  const [title, text, separator, form] =
    type === "stdio" ? ["环境变量", env, "=", "名称=值"] : ["请求头", headers, ":", "名称: 值"];
  const place = text.split("\n").findIndex((line) => line.trim() && line.trim().indexOf(separator) < 1);
  return place < 0 ? undefined : `${title}的第 ${place + 1} 行不是“${form}”的形式`;
}

const unlessEmpty = <Key extends string, Value extends object>(key: Key, value: Value) =>
  Object.keys(value).length > 0 ? ({ [key]: value } as Record<Key, Value>) : {};

/** What the form does not show stays as it is in `stored`; so do arguments that hold commas, until they are edited. */
export function toMcpServerEntry(
  values: ServerValues,
  stored?: ShownMcpEntry,
  testResult?: McpServerTestResult,
): ShownMcpEntry {
  const common = {
    enabled: values.enabled,
    ...(stored?.isBuiltin && { isBuiltin: true }),
    ...(stored?.externalStatePaths && { externalStatePaths: stored.externalStatePaths }),
    ...(testResult && { lastTestResult: testResult }),
  };
  if (values.type !== "stdio") {
    const headers = pairsIn(values.headers, ":");
    return { type: values.type, ...common, url: values.url.trim(), ...unlessEmpty("headers", headers) };
  }
  const storedArgs = stored?.type === "stdio" ? stored.args : undefined;
  const typedArgs = values.args
    .split(",")
    .map((one) => one.trim())
    .filter(Boolean);
  const args = storedArgs && values.args === storedArgs.join(", ") ? storedArgs : typedArgs;
  const timeout = secondsIn(values.timeout);
  return {
    type: "stdio",
    ...common,
    command: values.command.trim(),
    ...unlessEmpty("args", args),
    ...unlessEmpty("env", pairsIn(values.env, "=")),
    ...(timeout && { timeout: storedStartLimit(timeout) }),
  };
}

export const isComplete = ({ name, type, command, url }: ServerValues): boolean =>
  name.trim() !== "" && (type === "stdio" ? command : url).trim() !== "";

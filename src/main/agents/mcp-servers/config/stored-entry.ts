/** Servers as they lie in a file, where people and other agent tools write them too. */
import { isRecord, withoutAbsent, type EveryField } from "@riziro/shared";
import type { McpServerEntry, McpServerTestResult } from "@riziro/shared/messages";
import * as z from "zod";

export type StoredEntry = Record<string, unknown>;
export type StoredServers = Record<string, StoredEntry>;

type Program = Extract<McpServerEntry, { type: "stdio" }>;
type Address = Exclude<McpServerEntry, Program>;

/** All but the maps of variables and headers, and the result of its test. */
export const PLAIN_FIELDS = Object.keys({
  type: true,
  enabled: true,
  isBuiltin: true,
  externalStatePaths: true,
  command: true,
  args: true,
  timeout: true,
  url: true,
} satisfies Record<Exclude<keyof Program | keyof Address, "env" | "headers" | "lastTestResult">, true>);

/** Other programs call the map `mcpServers`. */
export function serversOf(document: unknown): StoredServers {
  if (!isRecord(document)) return {};
  const map = document.servers ?? document.mcpServers;
  return Object.fromEntries(
    Object.entries(isRecord(map) ? map : {}).flatMap(([name, entry]) =>
      isRecord(entry) ? [[name, plain(entry)]] : [],
    ),
  );
}

/** Other programs switch a server off with `disabled`, which would contradict our `enabled` after the next change. */
function plain({ disabled, ...entry }: StoredEntry): StoredEntry {
  return disabled === undefined ? entry : { ...entry, enabled: disabled !== true && entry.enabled !== false };
}

const texts = (value: unknown) =>
  Array.isArray(value) ? value.filter((one): one is string => typeof one === "string") : [];
const textMap = (value: unknown) =>
  Object.fromEntries(
    Object.entries(isRecord(value) ? value : {}).flatMap(([name, one]) =>
      typeof one === "string" || typeof one === "number" || typeof one === "boolean" ? [[name, String(one)]] : [],
    ),
  );

const resultSchema = z.looseObject({
  success: z.boolean(),
  message: z.string(),
  timestamp: z.number(),
  tools: z.array(z.looseObject({ name: z.string() })).optional(),
  serverInfo: z.looseObject({ name: z.string() }).optional(),
});

function typeOf({ type, command, url }: StoredEntry): string | undefined {
  if (typeof type === "string") return /^streamable/i.test(type) ? "http" : type.toLowerCase();
  return typeof command === "string" ? "stdio" : typeof url === "string" ? "http" : undefined;
}

const unlessEmpty = <Values extends object>(values: Values) => (Object.keys(values).length > 0 ? values : undefined);

/** Undefined for what is no server that we could reach. Fields that we do not know are left out. */
export function entryFrom(stored: StoredEntry): McpServerEntry | undefined {
  const type = typeOf(stored);
  const common = {
    enabled: stored.enabled !== false,
    isBuiltin: stored.isBuiltin === true || undefined,
    externalStatePaths: unlessEmpty(texts(stored.externalStatePaths)),
    lastTestResult: resultSchema.safeParse(stored.lastTestResult).data as McpServerTestResult | undefined,
  };
  if (type === "stdio") {
    const { command, timeout } = stored;
    return withoutAbsent({
      type,
      ...common,
      command: typeof command === "string" ? command.trim() : "",
      args: unlessEmpty(texts(stored.args)),
      env: unlessEmpty(textMap(stored.env)),
      timeout: typeof timeout === "number" && timeout > 0 ? timeout : undefined,
    } satisfies EveryField<Program>);
  }
  if (type !== "http" && type !== "sse") return undefined;
  return withoutAbsent({
    type,
    ...common,
    url: typeof stored.url === "string" ? stored.url.trim() : "",
    headers: unlessEmpty(textMap(stored.headers)),
  } satisfies EveryField<Address>);
}

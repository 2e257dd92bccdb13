/** Servers as they lie in a file, where people and other agent tools write them too. */
import { isRecord } from "@riziro/shared";
import type { McpServerEntry, McpServerTestResult } from "@riziro/shared/messages";
import * as z from "zod";

export type StoredEntry = Record<string, unknown>;
export type StoredServers = Record<string, StoredEntry>;

/** Others call the map `mcpServers`. */
export function serversOf(document: unknown): StoredServers {
  if (!isRecord(document)) return {};
  const map = document.servers ?? document.mcpServers;
  return Object.fromEntries(
    Object.entries(isRecord(map) ? map : {}).flatMap(([name, entry]) =>
      isRecord(entry) ? [[name, plain(entry)]] : [],
    ),
  );
}

/** Others switch a server off with `disabled`, which would contradict our `enabled` after the next change. */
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

/** Undefined for what is no server that we could reach. Fields that we do not know are left out. */
export function entryFrom(stored: StoredEntry): McpServerEntry | undefined {
  const type = typeOf(stored);
  const statePaths = texts(stored.externalStatePaths);
  const result = resultSchema.safeParse(stored.lastTestResult).data;
  const common = {
    enabled: stored.enabled !== false,
    ...(stored.isBuiltin === true && { isBuiltin: true }),
    ...(statePaths.length > 0 && { externalStatePaths: statePaths }),
    ...(result && { lastTestResult: result as McpServerTestResult }),
  };
  if (type === "stdio") {
    const [args, env] = [texts(stored.args), textMap(stored.env)];
    const { command, timeout } = stored;
    return {
      type,
      ...common,
      command: typeof command === "string" ? command.trim() : "",
      ...(args.length > 0 && { args }),
      ...(Object.keys(env).length > 0 && { env }),
      ...(typeof timeout === "number" && timeout > 0 && { timeout }),
    };
  }
  if (type !== "http" && type !== "sse") return undefined;
  const headers = textMap(stored.headers);
  return {
    type,
    ...common,
    url: typeof stored.url === "string" ? stored.url.trim() : "",
    ...(Object.keys(headers).length > 0 && { headers }),
  };
}

import { createHash } from "node:crypto";
import type { SystemMessage } from "@earendil-works/pi-ai";
import type { FileEntry } from "@earendil-works/pi-coding-agent";
import type { PiTool } from "../tools/definition";

/**
 * Before each request the library compares what its tools take with what the conversation says of them, and for that writes
 * every schema as JSON nine times. So in its hands a schema is written as a short name. The model and the file get it whole.
 */
export interface Schemas {
  named(tool: PiTool): PiTool;
  whole<Message extends { role: string }>(message: Message): Message;
  wholeEntry(entry: FileEntry): FileEntry;
  /** As it was read from a file. */
  shortEntry(entry: FileEntry): FileEntry;
}

type Parameters = PiTool["parameters"];

/** Those of our own tools are the same in every turn, and the library keeps what it has made of them. */
const named = new WeakMap<Parameters, { name: string; standIn: Parameters }>();

export function createSchemas(): Schemas {
  const byName = new Map<string, Parameters>();

  function nameOf(parameters: Parameters): string {
    const name = createHash("sha256").update(JSON.stringify(parameters)).digest("base64url");
    byName.set(name, parameters);
    return name;
  }

  function standInFor(parameters: Parameters): Parameters {
    const known = named.get(parameters);
    if (known) {
      byName.set(known.name, parameters);
      return known.standIn;
    }
    const name = nameOf(parameters);
    // Whoever looks into it, as the check of a call does, finds the schema itself.
    const standIn = Object.defineProperty({ ...parameters }, "toJSON", { value: () => ({ schema: name }) });
    named.set(parameters, { name, standIn });
    return standIn;
  }

  const wholeParameters = (parameters: Parameters) =>
    byName.get((parameters as { schema?: unknown }).schema as string) ?? parameters;

  const whole = (message: SystemMessage) => withParameters(message, wholeParameters);
  const short = (message: SystemMessage) =>
    withParameters(message, (parameters) => ({ schema: nameOf(parameters) }) as Parameters);

  return {
    named: (tool) => ({ ...tool, parameters: standInFor(tool.parameters) }),
    whole: (message) => (message.role === "system" ? (whole(message as unknown as SystemMessage) as never) : message),
    wholeEntry: (entry) => inEntry(entry, whole),
    shortEntry: (entry) => inEntry(entry, short),
  };
}

function withParameters(message: SystemMessage, change: (parameters: Parameters) => Parameters): SystemMessage {
  if (!message.toolsAdded) return message;
  return {
    ...message,
    toolsAdded: message.toolsAdded.map((tool) => ({ ...tool, parameters: change(tool.parameters as Parameters) })),
  };
}

function inEntry(entry: FileEntry, change: (message: SystemMessage) => SystemMessage): FileEntry {
  if (entry.type === "message" && entry.message.role === "system") {
    return { ...entry, message: change(entry.message) };
  }
  if (entry.type === "compaction" && entry.systemMessage) {
    return { ...entry, systemMessage: change(entry.systemMessage) };
  }
  return entry;
}

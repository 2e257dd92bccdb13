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
  /** For the file, with the schemas as they were written once: each session begins with all of them. */
  textOf(entry: FileEntry | null): string;
  /** As it was read from a file. */
  shortEntry(entry: FileEntry): FileEntry;
}

type Parameters = PiTool["parameters"];

interface Named {
  name: string;
  parameters: Parameters;
  text: string;
  /** Whoever looks into it, as the check of a call does, finds the schema itself. */
  standIn: Parameters;
}

/** The schemas of our own tools are the same in every turn, and the library keeps what it has made of them. */
const named = new WeakMap<Parameters, Named>();

function nameAnew(parameters: Parameters): Named {
  const text = JSON.stringify(parameters);
  const name = createHash("sha256").update(text).digest("base64url");
  const standIn = Object.defineProperty({ ...parameters }, "toJSON", { value: () => ({ schema: name }) });
  return { name, parameters, text, standIn };
}

/** How a `standIn` is written. No text can hold this: its quotes would be escaped. */
const NAMED = /"parameters":\{"schema":"([\w-]+)"\}/g;

export function createSchemas(): Schemas {
  const byName = new Map<string, Named>();

  function know(parameters: Parameters): Named {
    const known = named.get(parameters) ?? nameAnew(parameters);
    named.set(parameters, known);
    byName.set(known.name, known);
    return known;
  }

  const wholeParameters = (parameters: Parameters) =>
    byName.get((parameters as { schema?: unknown }).schema as string)?.parameters ?? parameters;

  const whole = (message: SystemMessage) => withParameters(message, wholeParameters);
  const short = (message: SystemMessage) =>
    withParameters(message, (parameters) => ({ schema: know(parameters).name }) as Parameters);

  return {
    named: (tool) => ({ ...tool, parameters: know(tool.parameters).standIn }),
    whole: (message) => (message.role === "system" ? (whole(message as unknown as SystemMessage) as never) : message),
    textOf: (entry) =>
      JSON.stringify(entry).replace(NAMED, (short, name: string) => {
        const known = byName.get(name);
        return known ? `"parameters":${known.text}` : short;
      }),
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

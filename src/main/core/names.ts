/**
 * A Core's sessions, conversations and attachments have other names in pages: the Core's id stands in them, so that none is
 * taken for another Core's or for one of this desktop. The text of messages and what tools were given stays as it is, but
 * for the sessions that it leads to.
 */
import { isRecord } from "@riziro/shared";
import type { NamedRecord } from "@riziro/shared/core";
import type { CoreSelection } from "./selection";

/** Whose names they are. */
export type NamedCore = Pick<Extract<CoreSelection, { coreId: string }>, "owner" | "coreId">;

const FOREIGN_NAME = /^(core|core-chat|core-chat-file):([^:]+):(.+)$/s;

const refusals = {
  core: "会话不属于当前 Core",
  "core-chat": "对话不属于当前 Core",
  "core-chat-file": "Chat附件所属Core与当前目标不一致",
};

/** For what goes to the Core. Refuses what belongs to another one. */
export function withOwnNames(value: unknown, core: NamedCore, refusal?: string): unknown {
  if (typeof value === "string") return ownNameOf(value, core, refusal);
  if (Array.isArray(value)) return value.map((each) => withOwnNames(each, core, refusal));
  if (!isPlain(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, withOwnNames(each, core, refusal)]));
}

function ownNameOf(name: string, { coreId }: NamedCore, refusal?: string): string {
  const [, kind, owner, own] = FOREIGN_NAME.exec(name) ?? [];
  if (!kind || !owner || !own) return name.replaceAll(`&session:${nameFor("core", { coreId }, "")}`, "&session:");
  if (owner !== encodeURIComponent(coreId)) throw new Error(refusal ?? refusals[kind as keyof typeof refusals]);
  return kind === "core-chat-file" ? decodeURIComponent(own) : own;
}

const SESSION_KEYS = new Set(
  [
    ["sessionId", "parentSessionId", "rootSessionId", "sourceSessionId", "explorationParentSessionId"],
    ["childSessionId", "boundSessionId", "targetSessionId", "lastSessionId", "fromSessionId", "agentSessionId"],
    ["sessionIds", "sessionRef", "automationId", "sourceAutomationId"],
  ].flat(),
);
/** Under these stands a record, or a list of them, whose own `id` is such a name. */
const RECORD_KEYS: Readonly<Record<string, NamedRecord>> = {
  session: "session",
  sessions: "session",
  conversation: "conversation",
  conversations: "conversation",
};
/** A session that the person has mentioned, or a child that a tool tells of. */
const SESSION_IN_TEXT = /(&session:|"childSessionId":\s*")(?!core:)(?=[\w-])/g;
/** What was said and done. */
const CONTENT_KEYS = new Set(["message", "messages", "content", "input", "toolInput"]);
/** What hosts note on a message. */
const NOTED_KEYS = new Set(["_taskReturnReferences", "_provenance"]);

/** For what comes from the Core. `answers` says what the value itself is. */
export function withPageNames(value: unknown, core: NamedCore, answers?: NamedRecord): unknown {
  const forSession = (id: unknown): unknown => {
    if (Array.isArray(id)) return id.map(forSession);
    return typeof id === "string" && id && core.owner === "remote-core" ? nameFor("core", core, id) : id;
  };
  const forConversation = (id: unknown) => (typeof id === "string" && id ? nameFor("core-chat", core, id) : id);
  const forFile = (path: string) => nameFor("core-chat-file", core, encodeURIComponent(path));

  function rename(value: unknown, kind: NamedRecord | undefined, isContent: boolean): unknown {
    if (typeof value === "string" && isContent && core.owner === "remote-core") {
      return value.replace(SESSION_IN_TEXT, `$1${nameFor("core", core, "")}`);
    }
    if (Array.isArray(value)) return value.map((each) => rename(each, kind, isContent));
    if (!isPlain(value)) return value;
    const isAttachment = typeof value.mediaType === "string";
    const named = kind ?? (value.type === "automation" && "automation");
    function valueOf(key: string, each: unknown): unknown {
      if (key === "localPath" && isAttachment && typeof each === "string") return forFile(each);
      if (!isContent) {
        if (key === "id" && named) return named === "conversation" ? forConversation(each) : forSession(each);
        if (SESSION_KEYS.has(key)) return forSession(each);
        if (key === "conversationId") return forConversation(each);
      }
      if (typeof each !== "string" && typeof each !== "object") return each;
      return rename(each, RECORD_KEYS[key], !NOTED_KEYS.has(key) && (isContent || CONTENT_KEYS.has(key)));
    }
    // A list holds thousands of records: no arrays are made of their fields.
    const renamed: Record<string, unknown> = {};
    for (const key of Object.keys(value)) renamed[key] = valueOf(key, value[key]);
    return renamed;
  }
  return rename(value, answers, false);
}

export const sessionNameFor = (core: NamedCore, id: string): string =>
  id && core.owner === "remote-core" ? nameFor("core", core, id) : id;

const nameFor = (kind: string, { coreId }: Pick<NamedCore, "coreId">, own: string) =>
  `${kind}:${encodeURIComponent(coreId)}:${own}`;

/** Bytes and the like stay whole. */
function isPlain(value: unknown): value is Record<string, unknown> {
  return isRecord(value) && !ArrayBuffer.isView(value);
}

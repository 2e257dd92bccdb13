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

/** Nothing else that begins with "core:" is one: people write such words, and whole files begin so. */
const PAGE_NAME = /^(core|core-chat|core-chat-file):([\w%.~!*'()-]+):(\S+)$/;

const refusals = {
  core: "会话不属于当前 Core",
  "core-chat": "对话不属于当前 Core",
  "core-chat-file": "Chat附件所属Core与当前目标不一致",
};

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
const SAID_KEYS = new Set(["message", "messages", "input", "toolInput", "updatedInput"]);
/** Of files too, whose texts lead nowhere and go back as they have come. */
const TEXT_KEYS = new Set(["content", "userMessage", "rawUserMessage", "prompt", "title", "text"]);
/** What hosts note on a message. */
const NOTED_KEYS = new Set(["_taskReturnReferences", "_provenance"]);

/** Who has said something there, and where it comes from, can be a session. */
const SESSION_TYPES: readonly unknown[] = ["agent", "session"];

/** Whether names stand there, also those of a note, or what somebody has said, or any other text. */
type Place = "record" | "note" | "said" | "text";

const holdsNames = (place: Place) => place === "record" || place === "note";

function placeBelow(key: string, place: Place): Place {
  if (NOTED_KEYS.has(key)) return "note";
  if (!holdsNames(place)) return place;
  if (SAID_KEYS.has(key)) return "said";
  return TEXT_KEYS.has(key) ? "text" : place;
}

interface Request {
  /** What is said of names of others. */
  refusal?: string | undefined;
  /** The first argument is a session. */
  isAboutSession?: boolean;
  /** The ids of all Cores that this desktop knows: what names none of them is a word that somebody has written. */
  knownCores?(): readonly (string | undefined)[];
}

/** For what goes to the Core. Refuses what belongs to another one, or to this desktop. */
export function withOwnNames(value: unknown, core: NamedCore, request: Request = {}): unknown {
  const { refusal, isAboutSession, knownCores } = request;
  const mention = `&session:${nameFor("core", core, "")}`;
  function ownNameOf(name: string, isSession: boolean): string {
    const [, kind, owner, own] = PAGE_NAME.exec(name) ?? [];
    const isOf = (coreId = "") => owner === encodeURIComponent(coreId);
    if (kind && own && isOf(core.coreId)) return kind === "core-chat-file" ? decodeURIComponent(own) : own;
    if (kind && own && (isSession || !knownCores || knownCores().some(isOf))) {
      throw new Error(refusal ?? refusals[kind as keyof typeof refusals]);
    }
    if (isSession && name && core.owner === "remote-core") throw new Error(refusal ?? refusals.core);
    return name.replaceAll(mention, "&session:");
  }
  function rename(value: unknown, place: Place, isSession: boolean): unknown {
    if (typeof value === "string") {
      return holdsNames(place) ? ownNameOf(value, isSession) : value.replaceAll(mention, "&session:");
    }
    if (Array.isArray(value)) return value.map((each) => rename(each, place, isSession));
    if (!isPlain(value)) return value;
    const entries = Object.entries(value).map(([key, each]) => {
      // "input" is also how operations call what they are asked with.
      const isNamed = key === "localPath" || (key === "input" && place === "record");
      const below = isNamed ? "record" : placeBelow(key, place);
      return [key, rename(each, below, SESSION_KEYS.has(key))];
    });
    return Object.fromEntries(entries);
  }
  if (!isAboutSession || !Array.isArray(value)) return rename(value, "record", false);
  return value.map((each, index) => rename(each, "record", index === 0));
}

/**
 * For what comes from the Core. `answers` says what the value itself is. What a Core on this machine has is this desktop's
 * own and keeps its names: it may end, or begin, while somebody writes in a conversation.
 */
export function withPageNames(value: unknown, core: NamedCore, answers?: NamedRecord): unknown {
  if (core.owner === "local-core") return value;
  const forSession = (id: unknown): unknown => {
    if (Array.isArray(id)) return id.map(forSession);
    return typeof id === "string" && id ? nameFor("core", core, id) : id;
  };
  const forConversation = (id: unknown) => (typeof id === "string" && id ? nameFor("core-chat", core, id) : id);
  const forFile = (path: string) => nameFor("core-chat-file", core, encodeURIComponent(path));

  function rename(value: unknown, kind: NamedRecord | undefined, place: Place): unknown {
    if (typeof value === "string" && place === "said") {
      return value.replace(SESSION_IN_TEXT, `$1${nameFor("core", core, "")}`);
    }
    if (Array.isArray(value)) return value.map((each) => rename(each, kind, place));
    if (!isPlain(value)) return value;
    const isAttachment = typeof value.mediaType === "string";
    const isSession = place === "note" && SESSION_TYPES.includes(value.type);
    const named = kind ?? (isSession ? "session" : value.type === "automation" && "automation");
    function valueOf(key: string, each: unknown): unknown {
      if (key === "localPath" && isAttachment && typeof each === "string") return forFile(each);
      if (holdsNames(place)) {
        if (key === "id" && named) return named === "conversation" ? forConversation(each) : forSession(each);
        if (SESSION_KEYS.has(key)) return forSession(each);
        if (key === "conversationId") return forConversation(each);
      }
      if (typeof each !== "string" && typeof each !== "object") return each;
      return rename(each, RECORD_KEYS[key], placeBelow(key, place));
    }
    // A list holds thousands of records: no arrays are made of their fields.
    const renamed: Record<string, unknown> = {};
    for (const key of Object.keys(value)) renamed[key] = valueOf(key, value[key]);
    return renamed;
  }
  return rename(value, answers, "record");
}

export const sessionNameFor = (core: NamedCore, id: string): string =>
  id && core.owner === "remote-core" ? nameFor("core", core, id) : id;

const nameFor = (kind: string, { coreId }: Pick<NamedCore, "coreId">, own: string) =>
  `${kind}:${encodeURIComponent(coreId)}:${own}`;

/** Bytes and the like stay whole. */
function isPlain(value: unknown): value is Record<string, unknown> {
  return isRecord(value) && !ArrayBuffer.isView(value);
}

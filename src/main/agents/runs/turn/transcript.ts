/** What a turn adds to its session. A message is stamped once, so the window and the log hold the same one. */
import { randomUUID } from "node:crypto";
import type { GrowingReplies } from "@riziro/storage/growing-replies";
import type { PersistenceReceipt } from "@riziro/storage/sessions";
import { messageOf } from "@riziro/shared";
import type { SDKAssistantMessage, SDKMessage } from "@riziro/shared/agent-messages";
import { unsavedText } from "@riziro/shared/sessions";
import type { PersistenceState } from "@riziro/shared/messages";
import type { Actor, MessageProvenance } from "@riziro/shared/provenance";
import type { TaskContext } from "../request/task-context";
import { withoutTypedTexts } from "./typed-texts";

export interface Transcript {
  /** Shown, and stored when it is of lasting interest. */
  addFromRuntime(message: SDKMessage): void;
  /** After a stop, what the model will know of in its next turn: the output of a command that took its time to end. */
  addLastWords(message: SDKMessage): void;
  /** Shown and stored. `cause` names another trigger than the turn's own. */
  add(message: SDKMessage, cause?: TaskContext): void;
  /** A word to the person about a Skill that their message has named. */
  tell(notice: string | undefined): void;
  /** What was being written when the stream broke off stays, as far as it can be read. */
  keepUnfinished(): void;
  /** What was being written is going to be written anew. */
  dropUnfinished(): void;
  /** Of a long turn it lacks the older steps, which only the log keeps. */
  stored(): SDKMessage[];
  storedCount(): number;
  persistence(): PersistenceState;
}

interface TranscriptPorts {
  sessionId: string;
  runId: string;
  modelId: string;
  context: TaskContext;
  show(message: SDKMessage): void;
  store(message: SDKMessage): PersistenceReceipt;
  /** By session, for a sudden end. */
  growing: Pick<GrowingReplies<SDKMessage[]>, "grows" | "drop">;
}

/** A compaction that was not needed is all the answer that its command gets. */
const LASTING_NOTICES = ["compact_boundary", "permission_denied", "compact_skipped", "compact_noop"];

const NEWEST_HELD = 200;

export function createTranscript(ports: TranscriptPorts): Transcript {
  const { sessionId, runId, modelId, context, show, store, growing } = ports;
  const newest: SDKMessage[] = [];
  /** Of the messages before the newest ones: what was said to the agent, and how its queries ended. */
  const older: SDKMessage[] = [];
  let storedCount = 0;
  /** The newest form of each message that is still growing. */
  const unfinished = new Map<string, SDKAssistantMessage>();
  const saving = { pending: 0, watermark: 0, error: "" };
  /** For each message that the disk has refused so far, why. */
  const hindrances = new Map<SDKMessage, string>();

  function stamp<Message extends SDKMessage>(message: Message, cause: TaskContext, author: Actor) {
    const uuid = message.uuid ?? randomUUID();
    const { taskId } = context;
    const { id: triggerId, source } = cause.trigger;
    const _provenance: MessageProvenance = {
      schemaVersion: 1,
      messageId: uuid,
      author,
      runId,
      ...(taskId && { taskId }),
      triggerId,
      ...(source && { source }),
    };
    const _createdAt = unfinished.get(uuid)?._createdAt ?? message._createdAt ?? Date.now();
    const model = message.type === "assistant" || message.type === "result" ? { _channelModelId: modelId } : {};
    return { ...model, ...message, uuid, _createdAt, _provenance };
  }

  function authorOf(message: SDKMessage): Actor {
    const isAgents = message.type === "assistant" && !message.error && !message._errorCode;
    return isAgents ? { type: "agent", id: sessionId } : { type: "system" };
  }

  function record(message: SDKMessage & { uuid: string }): void {
    unfinished.delete(message.uuid);
    storedCount++;
    newest.push(message);
    const oldest = newest.length > NEWEST_HELD && newest.shift();
    if (oldest && !isStep(oldest)) older.push(oldest);
    save(message);
    if (unfinished.size === 0) growing.drop(sessionId);
    show(message);
  }

  /** What is being written, as far as it can be read. Half a tool call was never made. */
  const writtenSoFar = () =>
    [...unfinished].flatMap(([uuid, { _partial, ...message }]) => {
      const content = message.message.content.filter(({ type }) => type !== "tool_use");
      return content.length > 0 ? { ...message, uuid, message: { ...message.message, content } } : [];
    });

  /** A turn never waits for the disk, nor fails with it. */
  function save(message: SDKMessage): void {
    try {
      const receipt = store(message);
      if (!receipt.accepted) return void (saving.error ||= receipt.error ?? `消息未保存 (${receipt.reason})`);
      saving.pending++;
      saving.watermark = receipt.watermark;
      if (receipt.hindrance) hindrances.set(message, receipt.hindrance);
      void receipt.completion.then((outcome) => {
        hindrances.delete(message);
        saving.pending--;
        if (outcome.status === "failed") saving.error ||= outcome.error;
      });
    } catch (error) {
      console.error(`[Agent runtime] 消息持久化旁路失败，运行继续: session=${sessionId}`, error);
      saving.error ||= messageOf(error);
    }
  }

  const add: Transcript["add"] = (message, cause = context) => {
    const isTrigger = message.type === "system" && message.subtype === "task_trigger";
    const author = message.type === "user" ? cause.messageAuthor : isTrigger ? cause.trigger.actor : undefined;
    record(stamp(message, cause, author ?? authorOf(message)));
  };

  const addFromRuntime: Transcript["addFromRuntime"] = (given) => {
    // The person's own words are stored by the host as they were written, without what was added for the model.
    if (given.isReplay || (given.type === "user" && !hasToolResult(given.message.content))) return;
    const message = stamp(withoutTypedTexts(given), context, authorOf(given));
    if (isLasting(message)) return record(message);
    if (message.type === "assistant") {
      unfinished.set(message.uuid, message);
      growing.grows(sessionId, () => writtenSoFar());
    }
    show(message);
  };

  return {
    add,
    tell: (message) => void (message && add({ type: "system", subtype: "skill_routing_notice", message })),
    stored: () => [...older, ...newest],
    storedCount: () => storedCount,
    addFromRuntime,
    addLastWords(given) {
      if (given.type === "user" && hasToolResult(given.message.content)) addFromRuntime(given);
    },
    keepUnfinished() {
      for (const message of writtenSoFar()) record(message);
      unfinished.clear();
      growing.drop(sessionId);
    },
    dropUnfinished() {
      for (const message of unfinished.values()) show({ ...message, message: { ...message.message, content: [] } });
      unfinished.clear();
      growing.drop(sessionId);
    },
    persistence() {
      const { pending, watermark } = saving;
      const [hindrance] = hindrances.values();
      const error = saving.error || (hindrance && unsavedText(hindrance));
      return error ? { status: "failed", watermark, error } : { status: pending > 0 ? "pending" : "saved", watermark };
    },
  };
}

function isLasting(message: SDKMessage): boolean {
  if (message.type === "system") return LASTING_NOTICES.includes(message.subtype);
  return !message._partial && ["assistant", "user", "result"].includes(message.type);
}

const isStep = (message: SDKMessage) =>
  message.type === "assistant" || (message.type === "user" && hasToolResult(message.message.content));

const hasToolResult = (content: string | { type: string }[]) =>
  Array.isArray(content) && content.some(({ type }) => type === "tool_result");

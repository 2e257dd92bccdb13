/**
 * What somebody has written for an agent that never got it is in its session's draft again: a message that was on its way when
 * Riziro came to a sudden end, and what was begun in answer to a request that is over.
 */
import { diskReason, isRecord } from "@riziro/shared";
import type { DraftChange, DraftKind } from "@riziro/shared/messages";
import { draftOfMessage } from "@riziro/shared/quotes";
import type { AgentMessage, BegunAnswer, SentMessage } from "@riziro/shared/waiting-messages";
import type { StoredLists } from "./lists";

interface ReturnPorts {
  drafts: StoredLists & { readAll(kind: DraftKind): Promise<DraftChange[]> };
  /** The session's log has it, or it waits there for the end of a turn. */
  isStored(sessionId: string, messageId: string): Promise<boolean>;
  /** Pages take it over into what they show. */
  changed(kind: DraftKind, changes: readonly DraftChange[]): void;
}

/** Who answers has the request go at once, and says a moment later that nothing of what was begun is left. */
const ANSWERED_MS = 2_000;

export function createReturnedWords({ drafts, isStored, changed }: ReturnPorts) {
  async function putBack(kind: DraftKind, sessionId: string, join: (before: unknown) => unknown): Promise<void> {
    const before = await drafts.read(kind, sessionId);
    const next = join(before);
    if (next === before) return;
    await drafts.write(kind, [[sessionId, next]]);
    changed(kind, [[sessionId, next]]);
  }

  /** In front of what has been written since. */
  const returnText = (sessionId: string, text: string) =>
    putBack("agent", sessionId, (draft) => {
      const written = typeof draft === "string" ? draft : "";
      return !text || written.includes(text) ? draft : [text, written].filter(Boolean).join("\n\n");
    });

  function returnFiles(sessionId: string, { attachments }: AgentMessage): Promise<void> {
    const files = attachments.map((attachment) => ({
      key: attachment.localPath,
      filename: attachment.filename,
      attachment,
    }));
    return putBack("attachments", sessionId, (entries) => {
      const there = Array.isArray(entries) ? entries : [];
      const missing = files.filter(({ key }) => !there.some((entry) => isRecord(entry) && entry.key === key));
      return missing.length > 0 ? [...missing, ...there] : entries;
    });
  }

  async function returnMessage({ sessionId, message }: SentMessage): Promise<void> {
    if (await isStored(sessionId, message.id)) return;
    await returnFiles(sessionId, message);
    await returnText(sessionId, draftOfMessage(message.text));
  }

  const returnAnswer = ({ sessionId, words }: BegunAnswer) => returnText(sessionId, words);

  /** It leaves its place when it is in the draft. */
  async function giveBack<Kept>(kind: DraftKind, [key, value]: DraftChange, give: (kept: Kept) => Promise<void>) {
    try {
      if (isRecord(value) && typeof value.sessionId === "string") await give(value as Kept);
      await drafts.write(kind, [[key, null]]);
    } catch (error) {
      console.error("[草稿] 没有发出的话暂时没能放回输入框:", diskReason(error));
    }
  }

  async function endAnswer(requestId: string): Promise<void> {
    const begun = await drafts.read("begun-answers", requestId).catch(() => null);
    if (begun !== null) await giveBack("begun-answers", [requestId, begun], returnAnswer);
  }

  return {
    /** Before any page reads the drafts. */
    async recover(): Promise<void> {
      for (const kept of await drafts.readAll("sent-messages")) await giveBack("sent-messages", kept, returnMessage);
      for (const kept of await drafts.readAll("begun-answers")) await giveBack("begun-answers", kept, returnAnswer);
    },
    /** The request is over. What remains of an answer after a moment was not given: somebody else was quicker, or nobody. */
    endRequest(requestId: string): void {
      setTimeout(() => void endAnswer(requestId), ANSWERED_MS).unref();
    },
  };
}

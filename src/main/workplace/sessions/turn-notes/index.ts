/**
 * The way back for what no log holds: it notes what stood when a turn began, and which turns are taken back. It lies with
 * the application, never in a project, since it decides what an agent may do.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { createLineLog } from "@riziro/storage/files";
import { beginsTurn, type SDKMessage } from "@riziro/shared/agent-messages";
import { assertSafePathSegment } from "@riziro/shared/paths";
import type { LastValue, News, SessionFork, SessionNews, SessionRewind } from "../interface";
import { createNotes, type NotedNews, type Notes, type NotesLine } from "./notes";
import { readNotes } from "./notes-file";

/** `lastValues` are asked anew each time, by the names of their kinds. */
export function createTurnNotes(folder: string, lastValues: () => ReadonlyMap<string, LastValue>) {
  /** Nobody else writes them. */
  const read = new Map<string, Notes>();
  /** What was noted while the disk did not give out what it has. No turn and no choice of the person's fails for that. */
  const unread = new Map<string, Notes>();
  const pathOf = (id: string) => join(folder, `${assertSafePathSegment(id, "sessionId")}.jsonl`);

  function notesOf(id: string): Notes {
    const known = read.get(id);
    if (known) return known;
    const notes = createNotes();
    try {
      readNotes(pathOf(id)).forEach(notes.add);
    } catch (error) {
      const since = unread.get(id) ?? notes;
      if (!unread.has(id)) console.warn(`[Agent 会话] 未能读取轮次记录 (${id}):`, error);
      unread.set(id, since);
      return since;
    }
    unread.delete(id);
    read.set(id, notes);
    return notes;
  }

  /** A disk that takes nothing must not keep a turn from beginning. It holds for as long as this host lives. */
  function note(id: string, line: NotesLine): void {
    notesOf(id).add(line);
    try {
      createLineLog(pathOf(id)).append([JSON.stringify(line)]);
    } catch (error) {
      console.warn(`[Agent 会话] 未能保存轮次记录 (${id}):`, error);
    }
  }

  /** In JSON there is nothing that is undefined. */
  const asStored = (value: unknown): unknown => (value === undefined ? null : JSON.parse(JSON.stringify(value)));

  /** What cannot be read now is not noted, and not put back. */
  function valuesOf(id: string, operation: "now" | "whole"): Record<string, unknown> {
    const values: Record<string, unknown> = {};
    for (const [kind, row] of lastValues()) {
      try {
        values[kind] = asStored((row[operation] ?? row.now)(id));
      } catch (error) {
        console.warn(`[Agent 会话] 未能记下${kind} (${id}):`, error);
      }
    }
    return values;
  }

  const due = (id: string) =>
    notesOf(id)
      .news()
      .flatMap(({ item, promptId }) => (promptId === undefined ? [item] : []));
  function noteNews(id: string, promptId: string | undefined, news: readonly News[]): void {
    const named = news.flatMap((one) => (one.text || one.subject ? { id: randomUUID(), ...one } : []));
    const noted = [...new Map(named.map((one) => [one.subject ?? one.id, one])).values()];
    if (noted.length > 0) note(id, { type: "news", promptId, news: noted });
  }
  const lastPrompts = new Map<string, string>();
  /** What a model has refused is left out of all that it is sent from then on. Told twice is better than never. */
  function tellAgain(id: string): void {
    const refused = notesOf(id)
      .news()
      .flatMap(({ item, promptId }) => (promptId !== undefined && promptId === lastPrompts.get(id) ? [item] : []));
    noteNews(id, undefined, refused);
  }
  const news: SessionNews = {
    add: (id, ...added) => noteNews(id, undefined, added),
    take(id, promptId, ...more) {
      // Some of it may be for an agent that knew of turns which are taken back.
      noteNews(id, undefined, more);
      const told = due(id);
      noteNews(id, promptId, told);
      return inWords(told);
    },
    noteTold: (id, promptId, ...told) => noteNews(id, promptId, told),
    noteRead(id, ...read) {
      const promptId = lastPrompts.get(id);
      if (promptId !== undefined) noteNews(id, promptId, read);
    },
  };

  return {
    news,
    /** The fork has what was told to its source so far, and is told the rest. */
    fork({ sourceSessionId, newSessionId, callIds, messageIds, runIds }: SessionFork): void {
      for (const { item, promptId } of notesOf(sourceSessionId).news()) {
        const { callId, runId } = item.about ?? {};
        if ((callId !== undefined && !callIds.has(callId)) || (runId !== undefined && !runIds.has(runId))) continue;
        const { ofRewind: _, ...own } = item;
        noteNews(newSessionId, promptId !== undefined && messageIds.has(promptId) ? promptId : undefined, [own]);
      }
    },
    pathOf,
    forget(id: string): void {
      read.delete(id);
      unread.delete(id);
    },
    takenBackIn: (id: string, part: "conversation" | "files") => notesOf(id).takenBack(part),

    /** Before they are stored. It never fails: no message is lost for the sake of a note. */
    hear(id: string, messages: readonly SDKMessage[]): void {
      for (const message of messages) {
        if (message._errorCode === "content_refused") tellAgain(id);
        if (!message.uuid || !beginsTurn(message)) continue;
        lastPrompts.set(id, message.uuid);
        const notes = notesOf(id);
        const changed = Object.entries(valuesOf(id, "now")).filter(([kind, value]) => {
          if (notes.hasNoted(kind, message.uuid)) return false;
          const last = notes.standing(kind);
          return !last || !isDeepStrictEqual(last.value, value);
        });
        if (changed.length > 0) note(id, { type: "turn", promptId: message.uuid, values: Object.fromEntries(changed) });
      }
    },

    noteBefore(id: string, kind: string, promptId: string): void {
      note(id, { type: "turn", promptId, values: { [kind]: valuesOf(id, "now")[kind] } });
    },

    noteChoice(id: string, kind: string): void {
      // Before the first turn there is nothing that could go back.
      if (notesOf(id).hasNoted(kind)) note(id, { type: "choice", kind, value: valuesOf(id, "now")[kind] });
    },

    /** Resolves when the last values are those that belong to the conversation now. */
    async follow({ sessionId, id, isUndo, turns, conversation, files }: SessionRewind): Promise<void> {
      const notes = notesOf(sessionId);
      const [now, found] = [valuesOf(sessionId, "now"), valuesOf(sessionId, "whole")];
      const wanted = [...lastValues()].map(([kind, row]) => ({
        row,
        noted: isUndo ? notes.foundBy(id, kind) : notes.before(kind, turns),
        stands: (isUndo ? found : now)[kind],
      }));
      if (isUndo) note(sessionId, { type: "undo", id, isFilesOnly: !conversation });
      else if (!notes.isKnown(id)) {
        const parts = { ofConversation: conversation !== undefined, ofFiles: files !== undefined };
        note(sessionId, { type: "rewind", id, turns, ...parts, found });
      }
      for (const { row, noted, stands } of conversation ? wanted : []) {
        if ((isUndo && !noted) || (noted && isDeepStrictEqual(noted.value, stands))) continue;
        try {
          await row.putBack(sessionId, noted?.value ?? undefined, { isKnown: noted !== undefined, isUndo });
        } catch (error) {
          console.warn(`[Agent 会话] 未能恢复当时的状态 (${sessionId}):`, error);
        }
      }
    },
  };
}

/** Those with the same frame stand together, where the first of them does. */
function inWords(news: readonly NotedNews[]): string {
  const told = news.filter(({ text }) => text);
  const groups = Map.groupBy(told, ({ id, frame }: NotedNews) => (frame ? JSON.stringify(frame) : id));
  return [...groups.values()]
    .map((group) => {
      const [before, after] = group[0]!.frame ?? [];
      return [before, ...group.map(({ text }) => text), after].filter((line) => line !== undefined).join("\n");
    })
    .join("\n\n");
}

/** What the lines of a session's notes come to: what stood before each turn, and what is taken back now. */
import type { News, SessionRewind, TakenBack, TurnMarks } from "../interface";

type Values = Record<string, unknown>;

export type NotesLine =
  /** Of the values, those that were others before the turn that was noted last. */
  | { type: "turn"; promptId: string; values: Values }
  | { type: "choice"; kind: string; value: unknown }
  | {
      type: "rewind";
      id: string;
      turns: TurnMarks;
      ofConversation: boolean;
      ofFiles: boolean;
      /** As the rewind has found them. */
      found: Values;
    }
  | { type: "undo"; id: string; isFilesOnly: boolean }
  /** What a prompt has told, or, without one, what the next has to tell. */
  | { type: "news"; promptId?: string | undefined; news: readonly NotedNews[] };

export type NotedNews = News & { id: string };

interface NotedValue {
  kind: string;
  value: unknown;
  /** The turn before which it stood. Without one, the person has chosen it. */
  promptId?: string;
}

interface NotedRewind extends Extract<NotesLine, { type: "rewind" }> {
  /** So many values were noted before it. */
  valuesBefore: number;
}

export type Notes = ReturnType<typeof createNotes>;

export function createNotes() {
  const values: NotedValue[] = [];
  const rewinds = new Map<string, NotedRewind>();
  const known = new Set<string>();
  const news = new Map<string, { item: NotedNews; promptId: string | undefined }>();

  const gone = () =>
    new Set([...rewinds.values()].flatMap(({ ofConversation, turns }) => (ofConversation ? turns.promptIds : [])));

  /** What stood last. `first` is the first turn that goes: what stood before it stays. */
  function lastValue(kind: string, went: ReadonlySet<string>, first?: string): NotedValue | undefined {
    return values.findLast(
      (noted) =>
        noted.kind === kind && (noted.promptId === undefined || noted.promptId === first || !went.has(noted.promptId)),
    );
  }

  function takenBack(part: keyof Pick<SessionRewind, "conversation" | "files">): TakenBack {
    const going = [...rewinds.values()].filter((each) => (part === "files" ? each.ofFiles : each.ofConversation));
    return {
      runIds: new Set(going.flatMap(({ turns }) => turns.runIds)),
      callIds: new Set(going.flatMap(({ turns }) => turns.callIds)),
    };
  }

  return {
    takenBack,
    add(line: NotesLine): void {
      switch (line.type) {
        case "turn":
          for (const [kind, value] of Object.entries(line.values))
            values.push({ kind, value, promptId: line.promptId });
          return;
        case "choice":
          return void values.push({ kind: line.kind, value: line.value });
        case "rewind":
          known.add(line.id);
          return void rewinds.set(line.id, { ...line, valuesBefore: values.length });
        case "undo": {
          const rewind = rewinds.get(line.id);
          if (rewind && line.isFilesOnly && rewind.ofConversation) rewind.ofFiles = false;
          else rewinds.delete(line.id);
          return;
        }
        case "news":
          for (const item of line.news) news.set(item.subject ?? item.id, { item, promptId: line.promptId });
      }
    },

    isKnown: (rewindId: string) => known.has(rewindId),
    /** Also for a turn that is taken back. */
    hasNoted: (kind: string, promptId?: string) =>
      values.some((noted) => noted.kind === kind && (promptId === undefined || noted.promptId === promptId)),
    standing: (kind: string) => lastValue(kind, gone()),
    /** What stands after a rewind of these turns. */
    before: (kind: string, { promptIds }: TurnMarks) =>
      lastValue(kind, new Set([...gone(), ...promptIds]), promptIds[0]),
    /** What an undo puts back; undefined when the person has chosen something else since. */
    foundBy(rewindId: string, kind: string): { value: unknown } | undefined {
      const rewind = rewinds.get(rewindId);
      const since = rewind && values.slice(rewind.valuesBefore);
      const isChosen = since?.some((noted) => noted.kind === kind && noted.promptId === undefined);
      return since && !isChosen ? { value: rewind.found[kind] } : undefined;
    },

    /** Each with the prompt that has told it, unless that has gone. */
    news(): { item: NotedNews; promptId: string | undefined }[] {
      const went = gone();
      const { runIds, callIds } = takenBack("conversation");
      return [...news.values()].flatMap(({ item, promptId }) => {
        const { callId = "", runId = "" } = item.about ?? {};
        const isVoid = item.ofRewind !== undefined && !rewinds.get(item.ofRewind)?.ofFiles;
        if (isVoid || callIds.has(callId) || runIds.has(runId)) return [];
        return [{ item, promptId: promptId !== undefined && went.has(promptId) ? undefined : promptId }];
      });
    },
  };
}

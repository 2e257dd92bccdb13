/**
 * The way to a message that is not loaded. Loading all that lies between would cost as much as the session is long, so
 * a stretch around it is shown in place of the newest turns, and joins them when it has grown up to them.
 */
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { AgentNavigationEntry } from "@riziro/shared/messages";
import { atom } from "jotai";
import { desktopAPI } from "../../../lib/desktop-api";
import type { Store } from "../../../state";
import { agentStateOf, wholeMessageOf } from "../../../state/agents";

/** Lines of the log from `startIndex` up to, but without, `end`. */
interface Excerpt {
  messages: readonly SDKMessage[];
  startIndex: number;
  end: number;
  hasMore: boolean;
}

/** More than a screen on either side, and little to draw. */
const turnsBefore = 3;
const turnsAfter = 6;
const linesInSearch = 500;
const notFound = "它已经不在这个会话里";

export type Excerpts = ReturnType<typeof createExcerpts>;

export function createExcerpts(store: Store, sessionId: string) {
  const { history } = agentStateOf(sessionId);
  const shown = atom<Excerpt | null>(null);
  const outline = atom<readonly AgentNavigationEntry[]>([]);
  let outlineReading: Promise<readonly AgentNavigationEntry[]> | undefined;
  /** Of several jumps only the last may show what it got. */
  let jumps = 0;

  /** The outline is wanted for what lies before the loaded turns, and that does not change. */
  function readOutline() {
    outlineReading ??= desktopAPI.getAgentNavigationIndex(sessionId).then(
      (entries) => {
        store.set(outline, entries);
        return entries;
      },
      (error: unknown) => {
        outlineReading = undefined;
        throw error;
      },
    );
    return outlineReading;
  }

  async function read(turns: number, end: number): Promise<Excerpt> {
    const { messages, startIndex, hasMore } = await desktopAPI.getAgentSessionSDKMessages(sessionId, {
      turns,
      before: end,
    });
    return { messages, startIndex, end, hasMore };
  }

  /** The turns that begin at this line or later, with `before` more in front of them. */
  async function readFrom(line: number, before: number): Promise<Excerpt> {
    const loadedFrom = store.get(history)?.startIndex ?? 0;
    const later = (await readOutline()).filter(
      ({ role, index }) => role === "user" && index >= line && index < loadedFrom,
    );
    return read(Math.max(1, Math.min(later.length, turnsAfter) + before), later[turnsAfter]?.index ?? loadedFrom);
  }

  /** The outline knows prompts and the beginnings of turns; any other message is looked for, from the end. */
  async function lineOf(messageId: string): Promise<number> {
    const entry = (await readOutline()).find(({ id }) => id === messageId);
    if (entry) return entry.index;
    for (let before = store.get(history)?.startIndex ?? 0; before > 0;) {
      const page = await desktopAPI.getAgentSessionSDKMessages(sessionId, { tail: linesInSearch, before });
      const place = page.messages.findIndex(({ uuid }) => uuid === messageId);
      if (place >= 0) return page.startIndex + place;
      before = Math.min(page.startIndex, before - 1);
    }
    throw new Error(notFound);
  }

  function show(excerpt: Excerpt) {
    const loaded = store.get(history);
    const touches = loaded?.startIndex === excerpt.end;
    if (touches) store.set(history, { ...loaded, ...joined(excerpt, loaded.messages) });
    store.set(shown, touches ? null : excerpt);
  }

  return {
    shown,
    outline,
    readOutline,
    async showAround(messageId: string) {
      const jump = ++jumps;
      const excerpt = await readFrom(await lineOf(messageId), turnsBefore);
      if (!excerpt.messages.some(({ uuid }) => uuid === messageId)) throw new Error(notFound);
      if (jump === jumps) show(excerpt);
    },
    async loadEarlier() {
      const held = store.get(shown);
      const earlier = held && (await read(turnsAfter, held.startIndex));
      store.set(shown, (now) =>
        earlier && now?.startIndex === earlier.end ? { ...now, ...joined(earlier, now.messages) } : now,
      );
    },
    async loadLater() {
      const held = store.get(shown);
      const later = held && (await readFrom(held.end, 0));
      const now = store.get(shown);
      if (later && now?.end === held.end) show({ ...later, ...joined(now, later.messages) });
    },
    async hydrate(message: SDKMessage) {
      const whole = await wholeMessageOf(sessionId, message);
      store.set(
        shown,
        (now) => now && { ...now, messages: now.messages.map((each) => (each === message ? whole : each)) },
      );
    },
    leave() {
      jumps++;
      store.set(shown, null);
    },
  };
}

function joined({ messages, startIndex, hasMore }: Excerpt, later: readonly SDKMessage[]) {
  return { messages: [...messages, ...later], startIndex, hasMore };
}

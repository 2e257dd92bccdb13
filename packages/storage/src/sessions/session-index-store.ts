/**
 * The list of all agent sessions. It cannot be made again from anything else, so a list that cannot be read is never
 * written over: reading and writing refuse, and the files stay for `rebuildSessionIndex` or a person to mend.
 */
import { assertHere, diskReason, handoversOf, isAway, stampOfMoment } from "../files";
import { createSoon } from "../work";
import { getPiStatePath, joinPiState, splitPiState, type PiSessionState } from "./pi-state";
import { isValidSessionIndex, type AgentSessionIndex, type StoredAgentSession } from "./session-index";
import { indexRefusal, openPiStateFile, openSessionIndexFile, textOfSession } from "./session-index-file";

export interface SessionIndexStore {
  /** The list as it is now. Whoever changes it gives it to `write` before anything else happens. */
  read(): AgentSessionIndex;
  write(index: AgentSessionIndex): void;
  /** Latest change first. */
  list(includeArchived?: boolean): StoredAgentSession[];
  get(id: string): StoredAgentSession | undefined;
  /**
   * In the place of the record with its id, or as a new one. A failed write leaves no trace in memory either.
   *
   * `isSoon`: it is written as soon as the work of this moment is done, together with what others have changed by then.
   * When the disk refuses that, it is tried again, and the next write brings it along. So are new children, which come by the
   * dozen. What changes while they work waits a little longer, what they have brought does not.
   */
  put(session: StoredAgentSession, options?: { isSoon?: boolean }): void;
  /** Answers the record that is gone. */
  remove(id: string): StoredAgentSession | undefined;
  /** True while somebody else owns the sessions: then nothing of them may be changed here. */
  isReadOnly(): boolean;
  /** For work that must not even begin then. */
  assertWritable(): void;
}

const CHILDREN_WAIT_MS = 200;
const isChildAtWork = ({ delegationStatus }: StoredAgentSession) => delegationStatus === "running";

export function createSessionIndexStore(indexPath: string): SessionIndexStore {
  const piStatePath = getPiStatePath(indexPath);
  /** By id: the records as they were written last. */
  const recordTexts = new Map<string, Uint8Array>();
  const indexFile = openSessionIndexFile(indexPath, (session) => {
    const text = recordTexts.get(session.id) ?? textOfSession(session);
    recordTexts.set(session.id, text);
    return text;
  });
  const piStateFile = openPiStateFile(indexPath);

  let cached: { index: AgentSessionIndex; stamp: string | undefined } | undefined;
  /** By id: what the disk does not have yet. */
  const behind = new Map<string, StoredAgentSession>();
  /** The sessions among them that are new. Any other one that the disk has lost was removed there. */
  const unwritten = new Set<string>();
  let handovers = handoversOf(indexPath);
  const catchUpSoon = createSoon("[session-store] 写入会话状态", catchUp);
  /** The engines' states as the disk has them. Objects say nothing about that: callers change them in place. */
  let storedStates = new Map<string, string>();

  /** Undefined as long as there is no list: then a log that appears must be noticed too. */
  function stamp(): string | undefined {
    const list = stampOfMoment(indexPath);
    return list && `${list} ${stampOfMoment(piStatePath)}`;
  }

  function read(): AgentSessionIndex {
    dropOutdated();
    if (cached?.stamp && cached.stamp === stamp()) return cached.index;
    recordTexts.clear();
    const { light, states: inline } = splitPiState(readIndexFile());
    const states = { ...piStateFile.read().value.states, ...inline };
    const stored = joinPiState({ light, states });
    const index = behind.size === 0 ? stored : { ...stored, sessions: withThoseBehind(stored.sessions) };
    const isOldForm = Object.keys(inline).length > 0;
    storedStates = isOldForm ? new Map() : textsOf(splitPiState(stored).states);
    if (isOldForm && !isAway(indexPath)) separateStates(index);
    cached = { index, stamp: stamp() };
    return index;
  }

  function withThoseBehind(stored: readonly StoredAgentSession[]): StoredAgentSession[] {
    const added = [...unwritten].filter((id) => !stored.some((session) => session.id === id));
    return [...stored.map((session) => behind.get(session.id) ?? session), ...added.map((id) => behind.get(id)!)];
  }

  function forgetThoseBehind(): void {
    behind.clear();
    unwritten.clear();
  }

  /** Throws when there is a list that cannot be read. */
  function readIndexFile(): AgentSessionIndex {
    const { state, value } = indexFile.read();
    const refusal = indexRefusal(indexPath, state);
    if (refusal) throw new Error(refusal);
    return value;
  }

  /** Older lists held the engine's states in the records themselves. */
  function separateStates(index: AgentSessionIndex): void {
    try {
      persist(index);
    } catch (error) {
      console.warn("[session-store] 会话索引暂未拆分：", error);
    }
  }

  const assertWritable = () => assertHere(indexPath);

  /** With `changedId`, all other sessions are taken as stored: they grow with every turn ever run. */
  function write(index: AgentSessionIndex, changedId?: string): void {
    assertWritable();
    if (!isValidSessionIndex(index)) throw new Error("Agent 会话索引格式无效，已阻止写入");
    read(); // refuses when there is a list that cannot be read
    try {
      persist(index, changedId);
    } catch (error) {
      cached = undefined;
      throw error;
    }
  }

  function persist(index: AgentSessionIndex, changedId?: string): void {
    if (changedId) for (const id of [changedId, ...behind.keys()]) recordTexts.delete(id);
    else recordTexts.clear();
    const { light, states } = splitPiState(index);
    const isStored = (id: string) => changedId !== undefined && id !== changedId && !behind.has(id);
    const texts = textsOf(states, (id) => (isStored(id) ? storedStates.get(id) : undefined));
    const ids = new Set(light.sessions.map(({ id }) => id));
    const leaving = [...storedStates].filter(([id]) => !ids.has(id));
    const isSame =
      texts.size + leaving.length === storedStates.size &&
      [...texts].every(([id, text]) => storedStates.get(id) === text);
    try {
      if (!isSame) {
        // Sessions that leave the list keep their states until it is written: a crash may leave them in it.
        const kept = leaving.map(([id, text]) => [id, JSON.parse(text) as PiSessionState]);
        piStateFile.write({ version: 1, states: { ...states, ...Object.fromEntries(kept) } });
      }
      // Files are moved and removed after the other changes, and must not be looked for at their old place.
      indexFile.write(light, { sharesFlush: changedId !== undefined && ids.has(changedId) });
    } catch (cause) {
      throw new Error(`写入 Agent 会话索引失败：${diskReason(cause)}`, { cause });
    }
    forgetThoseBehind();
    if (leaving.length > 0) dropLeftStates(states);
    storedStates = texts;
    cached = { index, stamp: stamp() };
  }

  /** The sessions are gone whether or not this works; else their states leave with the next change of any. */
  function dropLeftStates(states: Record<string, PiSessionState>): void {
    try {
      piStateFile.write({ version: 1, states });
    } catch (error) {
      console.warn("[session-store] 已删除会话的 Pi 状态暂未清除：", error);
    }
  }

  /** Another owner knows better by now. */
  function dropOutdated(): void {
    if (handovers === handoversOf(indexPath)) return;
    handovers = handoversOf(indexPath);
    forgetThoseBehind();
    cached = undefined;
  }

  function catchUp(): void {
    dropOutdated();
    const [id] = behind.keys();
    if (id !== undefined) write(read(), id);
  }

  function putSoon(session: StoredAgentSession, index: AgentSessionIndex): void {
    assertWritable();
    const isNew = !cached?.index.sessions.some(({ id }) => id === session.id);
    if (isNew) unwritten.add(session.id);
    behind.set(session.id, session);
    cached = { index, stamp: cached?.stamp };
    // A host that is killed now leaves tasks in the parent's plan, which nobody would end if their children were unknown.
    catchUpSoon(isChildAtWork(session) && !isNew ? CHILDREN_WAIT_MS : 0);
  }

  return {
    read,
    write,
    isReadOnly: () => isAway(indexPath),
    assertWritable,
    list: (includeArchived = false) =>
      read()
        .sessions.filter((session) => includeArchived || !session.archived)
        .sort((one, other) => (other.updatedAt || 0) - (one.updatedAt || 0)),
    get: (id) => read().sessions.find((session) => session.id === id),
    put(session, { isSoon = false } = {}) {
      const index = read();
      const place = index.sessions.findIndex(({ id }) => id === session.id);
      const sessions = place < 0 ? [...index.sessions, session] : index.sessions.with(place, session);
      if (place < 0 ? isChildAtWork(session) : isSoon) putSoon(session, { ...index, sessions });
      else write({ ...index, sessions }, session.id);
    },
    remove(id) {
      const index = read();
      const session = index.sessions.find((other) => other.id === id);
      if (session) write({ ...index, sessions: index.sessions.filter((other) => other !== session) }, id);
      return session;
    },
  };
}

function textsOf(
  states: Record<string, PiSessionState>,
  known?: (id: string) => string | undefined,
): Map<string, string> {
  return new Map(Object.entries(states).map(([id, state]) => [id, known?.(id) ?? JSON.stringify(state)]));
}

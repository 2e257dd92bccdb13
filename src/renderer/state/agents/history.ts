import { collectBlobRefs } from "@riziro/shared/agent-messages";
import { isCoreSessionId } from "@riziro/shared/core-target";
import type { SDKMessage } from "@riziro/shared/messages";
import { useAtomValue, useStore } from "jotai";
import { useCallback, useEffect } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { markCore, type Store } from "../core-target/core-target-atoms";
import { keepWhole, storedFormOf, withOldResultsAbridged } from "./abridged-results";
import { historyOf, stableMessageId, withEarlier, withNewest, type AgentHistory } from "./message-lists";
import { agentStateOf, noMessages } from "./session-state";

const turnsPerPage = 2;
/** Read beyond what a run is known to have added: the host stores a few lines of its own. */
const tailMargin = 20;
/** Who is further behind than this begins anew at the end. */
const longestTail = 1000;

/** A session is read one time after the other, for as long as its entry stays here. */
const readers = new Map<string, { last: Promise<void> }>();

/** The stored messages of a session, read when it is first shown. */
export function useAgentHistory(sessionId: string) {
  const store = useStore();
  const state = agentStateOf(sessionId);
  useEffect(() => void refreshHistory(store, sessionId), [store, sessionId]);
  return {
    history: useAtomValue(state.history),
    error: useAtomValue(state.historyError),
    refresh: useCallback(() => refreshHistory(store, sessionId), [store, sessionId]),
    loadEarlier: useCallback(() => loadEarlier(store, sessionId), [store, sessionId]),
  };
}

/**
 * Reads what the log has gained, and nothing that is held already. `superseded` are live messages that the log has the
 * last word on: they leave when it has been read. A failure is shown, not thrown.
 */
export function refreshHistory(store: Store, sessionId: string, superseded = noMessages): Promise<void> {
  const state = agentStateOf(sessionId);
  const reader = readers.get(sessionId) ?? { last: Promise.resolve() };
  readers.set(sessionId, reader);
  const isSameCore = markCore(store);
  const isCurrent = () => readers.get(sessionId) === reader && isSameCore();

  async function read(): Promise<void> {
    try {
      const history = await readNewest(sessionId, store.get(state.arrived).length, () => store.get(state.history));
      if (isCurrent()) {
        const messages = withOldResultsAbridged(history.messages);
        store.set(state.history, messages === history.messages ? history : { ...history, messages });
        store.set(state.historyError, null);
      }
      const gone = new Set(superseded.map(stableMessageId));
      if (gone.size > 0) store.set(state.arrived, (live) => live.filter((each) => !gone.has(stableMessageId(each))));
    } catch (error) {
      if (isCurrent()) store.set(state.historyError, failureText(error, "读取会话历史失败"));
    }
  }
  return (reader.last = reader.last.then(read));
}

/** Whether somebody has shown the session since its tab was opened. */
export const isHistoryHeld = (sessionId: string): boolean => readers.has(sessionId);

/** The log's past has changed. What is held stays on the screen until the new end is there; reads under way are dropped. */
export function discardStaleReadsAfterRewind(store: Store, sessionId: string): void {
  const state = agentStateOf(sessionId);
  store.set(state.arrived, noMessages);
  store.set(state.streamError, null);
  if (!readers.has(sessionId)) return;
  const reader = { last: Promise.resolve() };
  readers.set(sessionId, reader);
  const show = (history: AgentHistory | null, error: string | null) => {
    if (readers.get(sessionId) !== reader) return;
    store.set(state.history, history);
    store.set(state.historyError, error);
    store.set(state.historyEpoch, (epoch) => epoch + 1);
  };
  reader.last = readNewest(sessionId, 0, () => null).then(
    (history) => show(history, null),
    (error: unknown) => show(null, failureText(error, "读取会话历史失败")),
  );
}

/** Logs have been written anew. Those of running sessions never are. */
export function reloadHistories(store: Store): void {
  for (const sessionId of [...readers.keys()]) {
    if (!store.get(agentStateOf(sessionId).stream).running) discardStaleReadsAfterRewind(store, sessionId);
  }
}

async function readNewest(sessionId: string, expected: number, held: () => AgentHistory | null): Promise<AgentHistory> {
  for (let tail = expected + tailMargin; held() && tail <= longestTail;) {
    const page = await desktopAPI.getAgentSessionSDKMessages(sessionId, { tail });
    const before = held();
    if (!before || page.total <= before.startIndex) break;
    const joined = withNewest(before, page);
    if (joined) return joined;
    tail = Math.max(2 * tail, page.total - before.total + tailMargin);
  }
  return historyOf(await desktopAPI.getAgentSessionSDKMessages(sessionId, { turns: turnsPerPage }));
}

export async function loadEarlier(store: Store, sessionId: string): Promise<void> {
  const { history } = agentStateOf(sessionId);
  const held = store.get(history);
  if (!held?.hasMore) return;
  const page = await desktopAPI.getAgentSessionSDKMessages(sessionId, { turns: turnsPerPage, before: held.startIndex });
  store.set(history, (now) => (now?.startIndex === held.startIndex ? withEarlier(now, page) : now));
}

/** Only the texts that could not be fetched are still named as lying elsewhere. */
export async function wholeMessageOf(sessionId: string, message: SDKMessage): Promise<SDKMessage> {
  const isOfCore = isCoreSessionId(sessionId) && message.uuid;
  const whole = await (isOfCore
    ? askCoreFor(sessionId, message.uuid!)
    : desktopAPI.resolveSessionMessageBlobs(message));
  return {
    ...whole,
    _riziroBlobs: collectBlobRefs(whole).filter(({ path }) => whole._unresolvedBlobs?.includes(path)),
  };
}

/** Of a very long text a page holds only the beginning. Fails rather than pass that off as the whole. */
export async function wholeTextsOf(sessionId: string, message: SDKMessage): Promise<SDKMessage> {
  if (!message._riziroBlobs?.length) return message;
  const whole = await wholeMessageOf(sessionId, message);
  if (whole._unresolvedBlobs?.length) throw new Error("这条消息的原文不可用");
  return whole;
}

async function askCoreFor(sessionId: string, messageUuid: string): Promise<SDKMessage> {
  const { revision: expectedRevision = "" } = await desktopAPI.getAgentSessionSDKMessages(sessionId, { tail: 1 });
  const asked = { messageUuid, expectedRevision };
  const { revision, message, issues } = await desktopAPI.resolveAgentSessionMessagePayload(sessionId, asked);
  if (revision !== expectedRevision) throw new Error("会话记录刚刚更新，请重试");
  return issues.length > 0 ? { ...message, _unresolvedBlobs: issues.map(({ path }) => path) } : message;
}

/** Puts the whole texts into a stored message that holds only their beginnings. Fails to its caller. */
export async function hydrateMessage(store: Store, sessionId: string, message: SDKMessage): Promise<void> {
  const { uuid } = message;
  if (!uuid) throw new Error("缺少稳定消息标识，无法加载全文");
  const stored = message._isAbridged ? await storedFormOf(sessionId, message) : message;
  const whole = keepWhole(stored._riziroBlobs ? await wholeMessageOf(sessionId, stored) : stored);
  const withWhole = (messages: readonly SDKMessage[]) => messages.map((each) => (each.uuid === uuid ? whole : each));
  const { history, arrived } = agentStateOf(sessionId);
  store.set(history, (held) => held && { ...held, messages: withWhole(held.messages) });
  store.set(arrived, withWhole);
}

/** Nobody shows the session any more. */
export function forgetHistory(store: Store, sessionId: string): void {
  const state = agentStateOf(sessionId);
  readers.delete(sessionId);
  store.set(state.history, null);
  store.set(state.historyError, null);
}

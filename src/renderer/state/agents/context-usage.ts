/** How full a session's context is: told with the messages of a run, and otherwise asked of the host. */
import type { AgentStreamPayload, ContextUsageReading } from "@riziro/shared/messages";
import { atom, useAtomValue, useStore } from "jotai";
import { useEffect, useMemo } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { markCore, type Store } from "../core-target/core-target-atoms";
import { agentStateOf } from "./session-state";

export function followContextUsage(
  store: Store,
  sessionId: string,
  { message, contextUsage }: AgentStreamPayload & { kind: "sdk_message" },
): void {
  const isCompacted =
    message.type === "system" && message.subtype === "compact_boundary" && !message.parent_tool_use_id;
  if (contextUsage || isCompacted) store.set(agentStateOf(sessionId).contextUsage, contextUsage ?? null);
}

/** Whether there is a reading. It is asked for whenever the log has another end: after a rewind, or a run elsewhere. */
export function useHasContextUsage(sessionId: string): boolean {
  const store = useStore();
  const { contextUsage, history } = agentStateOf(sessionId);
  const logLength = useAtomValue(useMemo(() => atom((get) => get(history)?.total), [history]));

  useEffect(() => {
    if (logLength === undefined) return undefined;
    const shown = store.get(contextUsage);
    const isSameCore = markCore(store);
    let isWanted = true;
    function show(reading: ContextUsageReading | null): void {
      if (isWanted && isSameCore() && store.get(contextUsage) === shown) store.set(contextUsage, reading);
    }
    desktopAPI
      .getAgentContextUsageSnapshot(sessionId)
      .then(show, (error: unknown) => console.warn("[AgentView] 读取上下文用量失败:", error));
    return () => void (isWanted = false);
  }, [store, sessionId, contextUsage, logLength]);

  return useAtomValue(useMemo(() => atom((get) => get(contextUsage) !== null), [contextUsage]));
}

import type { WaitingMessages } from "@riziro/shared/waiting-messages";
import { useStore } from "jotai";
import { useEffect, useRef } from "react";
import { expectRun } from "../../../state/agents";
import { showSent } from "../sending/send-turn";

/** What the host is sending shows in the conversation at once, and leaves it again when the agent does not get it. */
export function useLeavingMessages(sessionId: string, { messages, leaving }: WaitingMessages): void {
  const store = useStore();
  const shown = useRef(new Map<string, () => void>());
  useEffect(() => {
    for (const [id, takeBack] of shown.current) {
      if (leaving.some((each) => each.id === id)) continue;
      shown.current.delete(id);
      if (messages.some((each) => each.id === id)) takeBack();
    }
    for (const { id, startedAt } of leaving) {
      const message = messages.find((each) => each.id === id);
      if (message && !shown.current.has(id)) shown.current.set(id, showSent(store, sessionId, message, startedAt));
    }
  }, [store, sessionId, messages, leaving]);
  const isAnyLeaving = leaving.length > 0;
  useEffect(() => (isAnyLeaving ? expectRun(sessionId) : undefined), [sessionId, isAnyLeaving]);
}

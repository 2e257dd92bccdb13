/*
 * Settles what an earlier process left unfinished. The ledger first ends its open runs as failed
 * and tells which sessions they belonged to. That answer decides which recovered messages are
 * queued, so it has to come before `recover`. The record of the interruption is queued last, to
 * stand behind them.
 */
import { randomUUID } from "node:crypto";
import type { GrowingReplies } from "@riziro/storage/growing-replies";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { unlessBroken } from "./ledger/run-entry";
import type { RunLedger } from "./ledger/run-ledger";
import type { RunsPorts } from "./ports";
import { interruptionRecord } from "./turn/failure";
import { interruptedByExit } from "./turn/outcome";
import { interruptionChanges, newsOfEnd } from "./turn/record-changes";

/**
 * The sessions whose turn a crash cut off say so, behind what their agent was writing then. Before any turn of this process,
 * which would be taken for one.
 */
export function closeInterruptedRuns(
  ledger: RunLedger,
  sessions: RunsPorts["sessions"],
  growing: Pick<GrowingReplies<SDKMessage[]>, "recover">,
): void {
  // If the ledger throws, the list is empty: no session is marked and no recovered message is
  // queued.
  const runs = unlessBroken(ledger.reconcileInterrupted) ?? [];
  // Of several open runs in one session, the last gives `startedBy`. Runs without a session share
  // the key undefined, which the loop skips.
  const interrupted = new Map(runs.map(({ run, startedBy }) => [run.sessionRef, startedBy]));
  growing.recover((sessionId, messages) => {
    if (interrupted.has(sessionId) && sessions.getSession(sessionId)) sessions.enqueueMessages(sessionId, messages);
  });
  for (const [sessionId, startedBy] of interrupted) {
    const label = interruptedByExit(startedBy);
    try {
      const session = typeof sessionId === "string" ? sessions.getSession(sessionId) : undefined;
      if (!session) continue;
      const record = {
        ...interruptionRecord(label),
        uuid: randomUUID(),
        _createdAt: Date.now(),
      };
      sessions.enqueueMessages(session.id, [record]);
      const changes = { ...interruptionChanges("unknown", label), ...newsOfEnd(session, startedBy) };
      sessions.updateSession(session.id, changes, { inPassing: true });
    } catch (error) {
      console.error(`[Agent 服务] 标记中断的会话失败: sessionId=${String(sessionId)}`, error);
    }
  }
}

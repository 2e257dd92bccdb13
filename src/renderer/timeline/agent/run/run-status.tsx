/*
 * Gathers the state of one session into the lines below its last row: retries, compaction, a
 * status label and the running indicator. describeAgentRunStatus decides on label and indicator,
 * and this code adds what it isn't given, such as waiting for the person or a lost core. The parts
 * are tested separately, so several can show at once.
 */
import { useAtomValue } from "jotai";
import { useMemo, useState, type ReactNode } from "react";
import { agentStateOf, childrenAtomOf, describeAgentRunStatus, isAtWork } from "../../../state/agents";
import { missingCoreAtom } from "../../../state/core-target/core-target-atoms";
import { Spinner } from "../../../ui/spinner";
import { formatStopwatch } from "../model/run-figures";
import { Divider } from "../rows/notices";
import { RetryStatus } from "./retry-status";
import { useClock } from "./use-clock";

/** Below the last row: what the run is doing. */
export function RunStatus({ sessionId }: { sessionId: string }) {
  const state = agentStateOf(sessionId);
  const stream = useAtomValue(state.stream);
  const isWaiting = useAtomValue(state.status) === "blocked";
  const isUnknown = useAtomValue(missingCoreAtom) !== undefined;
  // Jotai tells atoms apart by identity, so the atom is kept for as long as the session id stays
  // the same.
  const children = useAtomValue(useMemo(() => childrenAtomOf(sessionId), [sessionId]));
  const status = describeAgentRunStatus(
    stream,
    useAtomValue(state.streamError),
    useAtomValue(state.liveMessages),
    children.filter((child) => isAtWork(child) && child.parentSessionId).length,
  );
  const { retrying, isCompacting, compactInFlight, stopping } = stream;
  // The retry panel also remains once the stream has stopped, so a final failure can still be
  // read. Compaction is hidden as soon as stopping begins. In the indicator a missing core
  // outranks waiting, because the status may be out of date then.
  return (
    <>
      {retrying && (status.showRetry || !stream.running) && <RetryStatus retrying={retrying} />}
      {(isCompacting || compactInFlight) && !stopping && (
        <Divider>
          <Spinner />
          正在压缩...
        </Divider>
      )}
      {status.label && <StatusLine kind={status.kind}>{status.label}</StatusLine>}
      {status.showRunningIndicator && (
        <StatusLine kind={isWaiting || isUnknown ? "waiting" : "running"}>
          {isUnknown ? (
            "重新连接后才知道运行到哪里"
          ) : isWaiting ? (
            "等待你的答复"
          ) : (
            <AgentRunningIndicator startedAt={stream.resumedAt ?? stream.startedAt} />
          )}
        </StatusLine>
      )}
    </>
  );
}

/**
 * Kinds without an entry, such as "running", get the pulsing dot.
 */
const marks: Record<string, string> = { waiting: "bg-warning", interrupted: "bg-danger" };

/** It stands where the turn's footer will, so nothing moves when the run ends. */
function StatusLine({ kind, children }: { kind: string; children: ReactNode }) {
  return (
    <p
      // What is waited for is told by itself, with the way to answer.
      role={kind === "waiting" ? undefined : "status"}
      data-runtime-status={kind}
      className={`flex h-6 items-center gap-1.5 text-control tabular-nums [div:has(>[aria-busy=true])+&]:-mt-4 ${kind === "interrupted" ? "text-danger" : "text-muted-foreground"}`}
    >
      <span className={`m-1 size-2 rounded-full ${marks[kind] ?? "bg-primary motion-safe:animate-pulse"}`} />
      {children}
    </p>
  );
}

function AgentRunningIndicator({ startedAt }: { startedAt: number | undefined }) {
  // Used when the stream gives no start: the moment of mounting, held in state so that it doesn't
  // move with each tick. The ticking text is hidden from screen readers, as the status role around
  // it would have them announce every change.
  const [shownAt] = useState(Date.now);
  const now = useClock();
  return (
    <>
      <span aria-hidden>Agent Running {formatStopwatch(now - (startedAt ?? shownAt))}</span>
      <span className="sr-only">Agent 正在工作</span>
    </>
  );
}

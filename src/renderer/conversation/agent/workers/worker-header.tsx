/*
 * Renders the bar over a delegated session, with its state on the left and the way back to its
 * source on the right. The state is pieced together from two places: the live stream of the
 * session and the `delegationStatus` on its record. The stream wins while it runs, and the
 * recorded status decides once it does not. A missing core makes the live part doubtful, so a run
 * is then shown as unconfirmed.
 */
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { AgentSessionRecord, DelegationStatus } from "@riziro/shared/sessions";
import { atom, useAtomValue } from "jotai";
import { CircleAlert, CircleCheck, CircleMinus, CircleX, CornerLeftUp, Users, type LucideIcon } from "lucide-react";
import { useMemo } from "react";
import { useOpenSession } from "../../../state";
import { agentStateOf, delegationLabels } from "../../../state/agents";
import { missingCoreAtom } from "../../../state/core-target/core-target-atoms";
import { useElapsedSeconds } from "../../../timeline";
import { Button } from "../../../ui/button";
import { Spinner } from "../../../ui/spinner";
import { isOwnPrompt, lastCause } from "../sending/own-prompts";
import { formatTaskDuration } from "../processes/task-figures";

/** Above the messages of a session that another one has handed work to: whose it is, and how it stands. */
export function WorkerHeader({ session }: { session: AgentSessionRecord }) {
  const { sourceDelegationId, sourceSessionId, parentSessionId } = session;
  // The source session takes precedence over the parent when the record names both.
  const parentId = sourceSessionId ?? parentSessionId;
  // A parent alone is not enough: without a delegation id there is no header.
  if (!sourceDelegationId || !parentId) return null;
  return (
    <header
      aria-label="子会话"
      className="flex h-10 shrink-0 items-center gap-2 border-b border-line pr-2 pl-4 text-control"
    >
      <Users aria-hidden className="size-4 shrink-0 text-primary" />
      <SubAgentStatusLine session={session} />
      <ParentLink parentId={parentId} />
    </header>
  );
}

function ParentLink({ parentId }: { parentId: string }) {
  // Read from the atom, so a new title shows up here, and a record that goes away turns the link
  // into a plain note.
  const parent = useAtomValue(agentStateOf(parentId).record);
  const openSession = useOpenSession();
  if (!parent) return <span className="ml-auto shrink-0 pr-2 text-caption text-muted-foreground">来源会话已删除</span>;
  return (
    <>
      <span className="one-line min-w-0 flex-1 text-muted-foreground">· 来自「{parent.title}」</span>
      <Button size="small" icon={<CornerLeftUp />} onClick={() => void openSession("agent", parent.id, parent.title)}>
        返回来源会话
      </Button>
    </>
  );
}

/**
 * "running" is left out on purpose: looking it up gives undefined, as does a session without a
 * status, and the status line relies on that.
 */
const ends: Record<Exclude<DelegationStatus, "running">, { Icon: LucideIcon; label: string; tone?: string }> = {
  completed: { Icon: CircleCheck, label: "子会话已完成", tone: "text-success" },
  failed: { Icon: CircleX, label: "子会话执行失败", tone: "text-danger" },
  cancelled: { Icon: CircleMinus, label: "子会话已取消" },
  interrupted: { Icon: CircleMinus, label: "子会话已中断", tone: "text-danger" },
};

/** The person has gone on with the child, so the end of its task is no news of what stands below. */
const isOfPerson = (messages: readonly SDKMessage[]) => {
  // With no cause found among the messages, the end still counts as news.
  const cause = lastCause(messages);
  return cause !== undefined && isOwnPrompt(cause);
};

function SubAgentStatusLine({ session: { id, delegationStatus } }: { session: AgentSessionRecord }) {
  const state = agentStateOf(id);
  const isUnknown = useAtomValue(missingCoreAtom) !== undefined;
  const { running: wasRunning, startedAt } = useAtomValue(state.stream);
  // The stream may still say running after the core has gone missing. With `wasRunning` true and
  // `isUnknown` true this is false, `isWaiting` becomes true, the phase is "unknown" and the text
  // says that the state is yet to be confirmed.
  const running = wasRunning && !isUnknown;
  const isAsking = useAtomValue(state.status) === "blocked";
  /** The child's task is open: it waits for its turn, or nobody can tell. */
  const isWaiting = !running && (wasRunning || delegationStatus === "running");
  // The derived atom must be memoised, since a new one on each render would never settle. It
  // yields a boolean, so new messages redraw this line just when the answer flips.
  const isPast = useAtomValue(useMemo(() => atom((get) => isOfPerson(get(state.messages))), [state]));
  const seconds = useElapsedSeconds(running && startedAt !== undefined, startedAt);
  // The cast hides that this can be undefined.
  const end = ends[delegationStatus as keyof typeof ends];
  const phase = running ? "running" : isWaiting ? "unknown" : delegationStatus;
  // Past this point a session that neither runs nor waits has an `end`, which the last branch
  // below uses unchecked.
  if (!running && !isWaiting && !end) return null;
  // A question to the person outranks the other states, so it is tested first.
  // `data-delegation-runtime` still carries the phase underneath, which can be "running" at that
  // moment.
  return (
    <p
      role="status"
      data-delegation-runtime={phase}
      data-delegation-runtime-live={running}
      className="flex shrink-0 items-center gap-1.5"
    >
      {isAsking ? (
        <>
          <CircleAlert aria-hidden className="size-4 text-warning" />
          子会话等待你的答复
        </>
      ) : running ? (
        <>
          <Spinner />
          子代理运行中
          {startedAt !== undefined && (
            <span aria-live="off" data-delegation-elapsed={seconds} className="text-muted-foreground tabular-nums">
              · {formatTaskDuration(seconds)}
            </span>
          )}
        </>
      ) : isWaiting ? (
        <>
          <CircleMinus aria-hidden className="size-4 text-muted-foreground" />
          {isUnknown ? "子代理状态待确认" : "子代理当前未运行"}
        </>
      ) : (
        <>
          <end.Icon aria-hidden className={`size-4 ${(!isPast && end.tone) || "text-muted-foreground"}`} />
          {isPast ? `上次委派：${delegationLabels[delegationStatus as DelegationStatus]}` : end.label}
        </>
      )}
    </p>
  );
}

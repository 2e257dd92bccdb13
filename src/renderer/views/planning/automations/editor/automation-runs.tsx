/*
 * Lists what is still pending for an automation and what has already run, each entry with a badge,
 * its time and an explanation. PendingTriggerList and RunHistory take their data as props and read
 * no state themselves. Both use OpenSession for the link to a session, which looks the session up
 * in the shared list.
 */
import { durationText } from "@riziro/shared";
import type { Automation, AutomationTrigger } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { useVisitSession } from "../../../../state";
import { agentListStatusAtom, agentSessionsByIdAtom } from "../../../../state/agents";
import { Badge } from "../../../../ui/badge";
import { Button } from "../../../../ui/button";
import { runTime } from "../../plan-date";

/**
 * Partial, because a trigger may have a status without an entry here. Such a one is shown under
 * its raw status with a neutral badge.
 */
const states: Partial<
  Record<AutomationTrigger["status"], { label: string; description: string; isWarning?: boolean }>
> = {
  queued: { label: "排队中", description: "等待可用会话与执行权，任务将保留在队列中。" },
  blocked: { label: "受阻", description: "暂时无法执行，请检查任务配置与目标会话。", isWarning: true },
  running: { label: "执行中", description: "正在执行，结束后记录结果。" },
  interrupted: { label: "已中断", description: "上次执行已中断，为避免重复执行，未自动重放。", isWarning: true },
};

export function PendingTriggerList({ triggers }: { triggers: readonly AutomationTrigger[] }) {
  // No heading for an empty list, unlike RunHistory, which says that nothing has run yet.
  if (triggers.length === 0) return null;
  return (
    <section aria-label="待执行与异常" className="flex flex-col gap-2">
      <h3 className="flex items-baseline gap-2 text-control font-medium">
        待执行与异常 <span className="text-caption font-normal text-muted-foreground">{triggers.length} 条</span>
      </h3>
      <ul className="flex flex-col gap-2">
        {triggers.map(({ triggerId, status, scheduledAt, error, targetSessionId, boundSessionId }) => {
          const state = states[status];
          // The target session comes first, the bound one stands in where there is none. With
          // neither, the entry has no link.
          const sessionId = targetSessionId ?? boundSessionId;
          return (
            <li key={triggerId} className="flex flex-wrap items-center gap-2 text-control">
              <Badge tone={state?.isWarning ? "warning" : "neutral"}>{state?.label ?? status}</Badge>
              <time dateTime={new Date(scheduledAt).toISOString()} className="tabular-nums">
                {runTime(scheduledAt)}
              </time>
              <span className="min-w-0 flex-1 text-caption wrap-anywhere text-muted-foreground">
                {error ?? state?.description}
              </span>
              {sessionId && <OpenSession sessionId={sessionId}>查看目标会话</OpenSession>}
            </li>
          );
        })}
      </ul>
    </section>
  );
}

/**
 * as const keeps each tone as a literal instead of a plain string. Since this object is not
 * partial, indexing it by status lets the type check notice a status without an entry.
 */
const outcomes = {
  success: { label: "完成", tone: "success" },
  error: { label: "失败", tone: "danger" },
  skipped: { label: "跳过", tone: "neutral" },
  stopped: { label: "已停止", tone: "neutral" },
} as const;

/**
 * An error text takes the place of the duration, so a run that failed with a message does not say
 * how long it took. The runs appear in the order in which they are passed.
 */
export function RunHistory({ runs }: { runs: Automation["runHistory"] }) {
  return (
    <section aria-label="运行记录" className="flex flex-col gap-2">
      <h3 className="text-control font-medium">运行记录</h3>
      {runs.length === 0 && <p className="text-caption text-muted-foreground">还没有运行过</p>}
      <ul className="flex flex-col gap-2">
        {runs.map(({ runAt, status, durationMs, error, sessionId, triggerId }) => (
          <li key={`${triggerId}${runAt}`} className="flex flex-wrap items-center gap-2 text-control">
            <Badge tone={outcomes[status].tone}>{outcomes[status].label}</Badge>
            <time dateTime={new Date(runAt).toISOString()} className="tabular-nums">
              {runTime(runAt)}
            </time>
            <span className="min-w-0 flex-1 text-caption wrap-anywhere text-muted-foreground">
              {error ?? `用时 ${durationText(durationMs)}`}
            </span>
            {sessionId && <OpenSession sessionId={sessionId}>查看会话</OpenSession>}
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * Ends in one of two ways: a button that visits the session, or a note that it is deleted.
 */
function OpenSession({ sessionId, children }: { sessionId: string; children: string }) {
  const session = useAtomValue(agentSessionsByIdAtom).get(sessionId);
  const visit = useVisitSession();
  // A session missing from the list proves something only once the list is ready. Before that the
  // button is offered all the same, with a general title in place of the unknown one.
  const isListed = useAtomValue(agentListStatusAtom) === "ready";
  // Comes after all hooks, so their order is the same whether or not the session is found.
  if (!session && isListed) return <span className="text-caption text-muted-foreground">会话已删除</span>;
  return (
    <Button size="small" kind="quiet" onClick={() => visit(sessionId, session?.title ?? "Agent 会话")}>
      {children}
    </Button>
  );
}

/*
 * Turns the JSON answer of a collaboration tool into reports, and draws each report as a button
 * that opens its child session. A report is a record of one moment, so the card joins it with the
 * live session: title and progress come from the live state where there is one, the outcome from
 * the report.
 */
import { isRecord, parseJson } from "@riziro/shared";
import type { TaskReturnReference } from "@riziro/shared/messages";
import { plainTextOf } from "@riziro/shared/plain-text";
import type { DelegationStatus } from "@riziro/shared/sessions";
import { atom, useAtomValue } from "jotai";
import { useMemo } from "react";
import { useOpenSession } from "../../state";
import { agentSessionsByIdAtom, agentStateOf, delegationLabels } from "../../state/agents";
import { recordsField, textField } from "./tool-call";

/** The child sessions that a tool of the collaboration tells of. */
export function childSessionsIn(result: string): TaskReturnReference[] {
  // An answer that is no JSON object tells of no sessions.
  const json = parseJson(result);
  if (!isRecord(json)) return [];
  // A delegation may stand in the answer itself, in each of its `results`, or in a list of
  // `delegations`. All three are gathered, in this order.
  const told = [json, ...recordsField(json, "results")].flatMap((each) => (isRecord(each) ? [each.delegation] : []));
  return [...told, ...recordsField(json, "delegations")].flatMap((delegation) => {
    const sessionId = textField(delegation, "childSessionId");
    const summary = textField(delegation, "error", "resultSummary", "goal");
    const title = textField(delegation, "title");
    // The cast checks nothing; a status without a label is shown as interrupted.
    const status = textField(delegation, "status") as DelegationStatus;
    // Without an id there is nothing to open and no key for the list, so the entry is dropped.
    return sessionId ? [{ sessionId, title, status, summary }] : [];
  });
}

/**
 * "running" is absent because `ChildSession` labels it from the live session.
 */
const returnLabels: Partial<Record<string, string>> = {
  completed: "子会话返回 · 已完成",
  failed: "子会话返回 · 失败",
  cancelled: "子会话返回 · 已取消",
};

/** What child sessions have reported. All of it stands in those, and a click leads there. */
export function ChildSessions({ reports }: { reports: readonly TaskReturnReference[] }) {
  return (
    <ul className="grid text-control grid-cols-[repeat(auto-fit,minmax(min(100%,16rem),1fr))] gap-1.5">
      {reports.map((report) => (
        <ChildSession key={report.sessionId} {...report} />
      ))}
    </ul>
  );
}

function ChildSession({ sessionId, title, status, summary }: TaskReturnReference) {
  // The atom must outlast a render: a new one each time would make the hook subscribe anew.
  // Selecting one session also spares this card the changes of the others. With no session found,
  // the button is disabled.
  const session = useAtomValue(useMemo(() => atom((get) => get(agentSessionsByIdAtom).get(sessionId)), [sessionId]));
  const isAsking = useAtomValue(agentStateOf(sessionId).status) === "blocked";
  const openSession = useOpenSession();
  const shown = session?.title ?? title;
  // A running child has not returned. It is either blocked and waiting for an answer, or labelled
  // by its live delegation status; if that is missing too, it counts as interrupted.
  const isQuestion = status === "running";
  const label = isQuestion
    ? isAsking
      ? "等待回答"
      : (delegationLabels[session?.delegationStatus as DelegationStatus] ?? delegationLabels.interrupted)
    : (returnLabels[status] ?? "子会话返回 · 已中断");
  // Waiting for an answer takes the warning colour; the danger colour is for a reported failure
  // only.
  const tone = isQuestion && isAsking ? "text-warning" : status === "failed" ? "text-danger" : "text-muted-foreground";
  return (
    <li className="min-w-0">
      <button
        type="button"
        title={`返回子会话「${shown}」查看`}
        disabled={!session}
        onClick={() => void openSession("agent", sessionId, shown)}
        className="flex w-full min-w-0 flex-col items-start gap-1 rounded-md border border-border bg-field px-2.5 py-2.5 text-left transition-colors live:hover:bg-hover live:active:bg-pressed"
      >
        <span className="one-line w-full font-medium">{shown}</span>
        <span className={`text-caption ${tone}`}>{label}</span>
        <span className="line-clamp-2 w-full text-caption text-muted-foreground">{plainTextOf(summary)}</span>
      </button>
    </li>
  );
}

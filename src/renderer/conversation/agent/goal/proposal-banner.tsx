/*
 * Offers the goals that an agent proposes for a session, one at a time, to accept or to dismiss.
 * The list comes from the host and is loaded again when a proposal event arrives for the session;
 * the banner shows the first and counts the rest. An answer only goes to the host: nothing here
 * takes the proposal out of the list, so it stays until a reload comes without it.
 */
import type { GoalProposal } from "@riziro/shared/messages";
import { Target, X } from "lucide-react";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { followHost } from "../../../lib/follow-host";
import { sayAloud } from "../../../lib/say-aloud";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { GoalContractRows } from "./goal-parts";

/** An agent suggests to make a goal of the matter. Its turn goes on meanwhile. */
export function GoalProposalBanner({ sessionId }: { sessionId: string }) {
  const [first, ...others] = useProposals(sessionId);
  // The key gives each proposal a fresh component, or the error and the pending answer of one
  // would carry over to the next.
  return first ? <Proposal key={first.id} proposal={first} waiting={others.length} /> : null;
}

function useProposals(sessionId: string): GoalProposal[] {
  const [proposals, setProposals] = useState<GoalProposal[]>([]);
  // What followHost returns becomes the effect's cleanup, which runs before the session changes
  // and on unmount.
  useEffect(
    () =>
      followHost<GoalProposal[]>({
        name: "Goal 提议",
        isOfSession: true,
        // Asked without a session, hence the filter at the end of the hook.
        load: () => desktopAPI.listGoalProposals(),
        subscribe: (_, reload) =>
          desktopAPI.onAgentStreamEvent(({ sessionId: id, payload }) => {
            // The event's content is not used, only its kind: it triggers a reload, so the list
            // has a single source.
            const isNews = payload.kind === "riziro_event" && payload.event.type.startsWith("goal_proposal");
            if (isNews && id === sessionId) reload();
          }),
        take: setProposals,
      }),
    [sessionId],
  );
  // After a change of session the state still holds the former list until the new one is loaded;
  // this keeps it from showing.
  return proposals.filter((proposal) => proposal.sessionId === sessionId);
}

function Proposal({ proposal, waiting }: { proposal: GoalProposal; waiting: number }) {
  const { objective, rationale } = proposal;
  // The answer under way, or undefined when there is none. Either one disables all three buttons,
  // but only `accept` changes a label.
  const [work, setWork] = useState<"accept" | "dismiss">();
  const [error, setError] = useState<string>();

  useEffect(() => sayAloud(`建议为这件事建立一个 Goal：${objective}`), [objective]);

  function answer(isAccepted: boolean): void {
    if (work) return;
    setError(undefined);
    // Set before the call and taken back in `finally`, so after a failure the buttons work again
    // and the person can retry with the error in view.
    setWork(isAccepted ? "accept" : "dismiss");
    desktopAPI
      .respondGoalProposal(proposal.id, isAccepted)
      .catch((failure: unknown) => setError(failureText(failure)))
      .finally(() => setWork(undefined));
  }

  // The middle part scrolls within 38vh, so a long proposal does not push the buttons away. The
  // proposal itself serves as the contract, since it carries the same fields.
  return (
    <section aria-label="Goal 提议" className="chat-column flex min-h-0 animate-rise flex-col pb-2 text-control">
      <div className="flex min-h-0 flex-col overflow-y-auto rounded-lg border border-line solid-card shadow-raised">
        <header className="flex items-center gap-2 pt-2.5 pr-2.5 pl-4">
          <Target aria-hidden className="size-4 shrink-0 text-primary" />
          <h2 className="min-w-0 flex-1 text-body font-semibold">
            建议为这件事建立一个 Goal
            {waiting > 0 && <span className="font-normal text-muted-foreground tabular-nums"> (+{waiting})</span>}
          </h2>
          <IconButton
            size="small"
            label="忽略这条建议"
            icon={<X />}
            disabled={work !== undefined}
            onClick={() => answer(false)}
          />
        </header>
        <div className="flex max-h-[38vh] min-h-10 flex-col gap-2 overflow-y-auto px-4 py-1.5 select-text *:shrink-0">
          <p className="font-medium wrap-anywhere">{objective}</p>
          {rationale && <p className="wrap-anywhere text-muted-foreground">{rationale}</p>}
          <dl className="flex flex-col gap-1 empty:hidden [&_dt]:w-auto">
            <GoalContractRows contract={proposal} stopLabel="停止" />
          </dl>
          {error && (
            <p role="alert" className="text-danger">
              创建失败：{error}
            </p>
          )}
        </div>
        <footer className="flex flex-wrap items-center justify-end gap-2 px-4 pt-1 pb-3">
          <p className="min-w-0 flex-1 truncate text-caption text-muted-foreground">
            当前这一轮会继续跑，不影响你正在做的事
          </p>
          <Button disabled={work !== undefined} onClick={() => answer(false)}>
            忽略
          </Button>
          <Button kind="primary" disabled={work !== undefined} onClick={() => answer(true)}>
            {work === "accept" ? "创建中…" : "建立 Goal"}
          </Button>
        </footer>
      </div>
    </section>
  );
}

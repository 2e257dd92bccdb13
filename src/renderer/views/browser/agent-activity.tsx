/*
 * Shows a line under a page with the agent's last step there, and a popover with the whole trace,
 * newest first. Both are drawn from the page state that is handed in; only the running status is
 * read from the store. In a page other than the agent's, the line names that page and offers a
 * button that leads to it.
 */
import type { BrowserTraceEntry } from "@riziro/shared/messages";
import { useAtomValue, useStore } from "jotai";
import { Bot } from "lucide-react";
import { dateText } from "../../lib/date-text";
import { browserTabIdFor, showPage } from "../../state";
import { agentStateOf } from "../../state/agents";
import { Button } from "../../ui/button";
import { Popover } from "../../ui/popover";
import type { BrowserPageState } from "./browser-page-state";

interface AgentActivityProps {
  sessionId: string;
  tabId: string;
  state: BrowserPageState;
}

/** One quiet line: in which page the agent works, and what it did last. */
export function AgentActivity({ sessionId, tabId, state: { agentTab, trace } }: AgentActivityProps) {
  const store = useStore();
  const isRunning = useAtomValue(agentStateOf(sessionId).status) === "running";
  // The trace can hold steps from several pages, so the last entry of all may belong to another
  // page than the one named beside it.
  const latest = trace.findLast((step) => step.tabId === agentTab?.tabId);
  const isHere = agentTab?.tabId === tabId;
  // In the agent's own page the line stays after the agent has stopped; in other pages it shows
  // only while the agent runs. Before the first step in the agent's page there is no line at all.
  if (!agentTab || !latest || !(isHere || isRunning)) return null;

  return (
    <footer className="flex h-8 shrink-0 items-center gap-1.5 border-t border-border pr-1 pl-2.5 text-caption text-muted-foreground">
      <Bot aria-hidden className={`size-4 shrink-0 ${isRunning ? "text-primary" : ""}`} />
      <span role="status" className="min-w-0 flex-1 one-line">
        {isHere ? "Agent 的页面" : `Agent 在“${agentTab.title || "新标签页"}”`}
        <span className="px-1.5">·</span>
        <StepText step={latest} />
      </span>
      {!isHere && (
        <Button kind="quiet" size="small" onClick={() => showPage(store, browserTabIdFor(sessionId, agentTab.tabId))}>
          前往
        </Button>
      )}
      <Popover
        isList
        label="浏览器里做过的事"
        side="top"
        align="end"
        trigger={
          <Button kind="quiet" size="small">
            步骤
          </Button>
        }
      >
        <ol className="flex min-h-0 flex-col gap-1.5 overflow-y-auto p-3 text-caption">
          {trace.toReversed().map((step) => (
            <li key={step.id} className="flex gap-2">
              <time className="shrink-0 text-muted-foreground tabular-nums">{clock(step.at)}</time>
              <span className="min-w-0 wrap-anywhere select-text">
                <StepText step={step} />
              </span>
            </li>
          ))}
        </ol>
      </Popover>
    </footer>
  );
}

/**
 * Made once when the module loads. AgentActivity can use it from further up, since it renders only
 * after that.
 */
const clock = dateText({ timeStyle: "medium" });

/**
 * Takes out the first tab id together with the space before it: "Clicked tab-2-x9 button" reads
 * "Clicked button". A failed step and one with an unknown outcome differ by colour alone.
 */
const StepText = ({ step: { summary, status } }: { step: BrowserTraceEntry }) => (
  <span className={status === "failed" ? "text-danger" : status === "unknown" ? "text-warning" : ""}>
    {/* Only agents know the pages by these. */}
    {summary.replace(/\s*tab-\d+-\w+/, "")}
  </span>
);

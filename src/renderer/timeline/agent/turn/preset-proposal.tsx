import { Button } from "../../../ui/button";
import { Notice } from "../../../ui/notice";
import type { AgentActions } from "../agent-timeline-props";
import type { TurnStep } from "../model/turn-steps";

const proposing = /^mcp__agent-presets__preset_(propose_update|request_default_change)$/;

/** The host's own words and judgement. A long result may be cut at its end, and they stand at its beginning. */
function proposalIn(steps: readonly TurnStep[]): { message: string; isWider: boolean } | undefined {
  const last = steps.findLast((step) => step.type === "tool" && proposing.test(step.call.toolName));
  if (last?.type !== "tool" || last.call.isError) return undefined;
  const { result = "" } = last.call;
  const [, message] = /^\s*\{\s*"message":\s*("(?:[^"\\]|\\.)*")/.exec(result) ?? [];
  if (!message) return undefined;
  return { message: JSON.parse(message) as string, isWider: /"elevatesCapabilities":\s*true/.test(result) };
}

interface PresetProposalProps {
  steps: readonly TurnStep[];
  /** Only what the last turn proposes can still be confirmed. */
  actions: AgentActions | undefined;
}

/** What an agent wants to change in presets waits for the person, who reads here what it really is. */
export function PresetProposal({ steps, actions }: PresetProposalProps) {
  const proposal = actions?.onReply && proposalIn(steps);
  if (!proposal) return null;
  return (
    <div className="py-1.5">
      <Notice
        tone={proposal.isWider ? "warning" : "info"}
        title="预设变更等你确认"
        actions={
          <>
            <Button onClick={() => actions.onReply?.("取消")}>取消</Button>
            <Button kind="primary" onClick={() => actions.onReply?.("确认")}>
              确认
            </Button>
          </>
        }
      >
        {proposal.message}
      </Notice>
    </div>
  );
}

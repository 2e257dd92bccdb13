/** Goals that agents have suggested, until the person has answered. They do not outlive the host. */
import { randomUUID } from "node:crypto";
import { defineAgentTool, jsonOutcome, type AgentTool } from "@riziro/agent-core/contract";
import type { GoalProposal } from "@riziro/shared/messages";
import type { GoalProposalPolicy } from "@riziro/shared/settings";
import * as z from "zod";

interface ProposalPorts {
  /** Answers whether a goal was made of it at once. */
  accept(proposal: GoalProposal): boolean;
  ask(proposal: GoalProposal): void;
}

export function createGoalProposals({ accept, ask }: ProposalPorts) {
  const pending = new Map<string, GoalProposal>();
  const inSession = (sessionId: string) => [...pending.values()].filter((proposal) => proposal.sessionId === sessionId);

  return {
    /** The oldest first. */
    list: () => [...pending.values()],
    get: (id: string) => pending.get(id),
    remove: (id: string) => pending.delete(id),
    forgetSession: (sessionId: string) => inSession(sessionId).forEach(({ id }) => pending.delete(id)),

    /** The tool never waits for the person: the turn goes on. */
    toolFor: (
      sessionId: string,
      policy: Exclude<GoalProposalPolicy, "disabled">,
      objection: () => string | undefined,
    ): AgentTool =>
      defineAgentTool({
        server: "goal_proposal",
        name: "propose_goal",
        effect: "reads",
        description:
          "Propose creating a long-running Goal for this session. Use only when the work clearly needs multiple iterations (build/verify/iterate) and cannot be finished in this turn. The user must confirm; this tool does not start the Goal by itself and does not block the current turn.",
        input: () =>
          z.object({
            objective: z.string().min(1).max(2000).describe("一句话可执行的目标"),
            rationale: z.string().max(1000).describe("为什么需要多轮持续执行，而不是这一轮做完"),
            verification: z.string().max(2000).optional().describe("可验证的验收标准"),
            constraints: z.string().max(2000).optional().describe("必须遵守的约束"),
            stopWhen: z.string().max(2000).optional().describe("什么情况下应该停下来问用户"),
          }),
        async run(input) {
          const objective = input.objective.trim();
          const reason = objective ? objection() : "objective 不能为空";
          if (reason) return jsonOutcome({ accepted: false, reason });
          const [waiting] = inSession(sessionId);
          if (waiting) {
            const reason = "该会话已有待确认的 Goal 提议，等待用户确认后再提议";
            return jsonOutcome({ accepted: false, reason, proposalId: waiting.id });
          }
          const proposal = { ...input, objective, id: randomUUID(), sessionId, createdAt: Date.now() };
          const isStarted = policy === "auto" && accept(proposal);
          if (!isStarted) {
            pending.set(proposal.id, proposal);
            ask(proposal);
          }
          const note = isStarted
            ? "已直接创建 Goal，后续轮次由 Goal 控制器接管"
            : "已提交给用户确认，先继续完成当前这一轮";
          return jsonOutcome({ accepted: true, proposalId: proposal.id, policy, note });
        },
      }),
  };
}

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
  /** The call that has made it went with its turn. It may come back. */
  isTakenBack(sessionId: string, callId: string): boolean;
}

export function createGoalProposals({ accept, ask, isTakenBack }: ProposalPorts) {
  // Keyed by the proposal's id. A map keeps the order of insertion, which puts the oldest first.
  // Proposals that are taken back stay in here and are merely hidden by `list`, so they show up
  // again when their call returns.
  const made = new Map<string, { proposal: GoalProposal; callId: string }>();
  /** The oldest first. */
  const list = () =>
    [...made.values()].flatMap(({ proposal, callId }) => (isTakenBack(proposal.sessionId, callId) ? [] : [proposal]));

  return {
    list,
    // Searches `list` and not the map, so a proposal that is taken back cannot be found by its id.
    get: (id: string) => list().find((proposal) => proposal.id === id),
    // Reads the map itself, so it also finds proposals that `list` hides at the moment.
    madeBy: (callIds: readonly string[]) =>
      [...made.values()].flatMap(({ proposal, callId }) => (callIds.includes(callId) ? [proposal] : [])),
    remove: (id: string) => made.delete(id),
    forgetSession(sessionId: string): void {
      // Deleting the current entry while walking through a map is allowed and skips none of the
      // others.
      for (const { proposal } of made.values()) if (proposal.sessionId === sessionId) made.delete(proposal.id);
    },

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
        async run(input, { toolUseId: callId }) {
          const objective = input.objective.trim();
          // The schema lets an objective of mere blanks through, so it is checked again after the
          // trim. The objection is asked for at the call, not when the tool is made, and so fits
          // the session as it is now.
          const reason = objective ? objection() : "objective 不能为空";
          if (reason) return jsonOutcome({ accepted: false, reason });
          // One proposal may wait per session. One that is taken back does not stand in the way,
          // as `list` leaves it out.
          const waiting = list().find((proposal) => proposal.sessionId === sessionId);
          if (waiting) {
            const reason = "该会话已有待确认的 Goal 提议，等待用户确认后再提议";
            return jsonOutcome({ accepted: false, reason, proposalId: waiting.id });
          }
          // `objective` comes after the spread so that the trimmed text replaces the raw one.
          const proposal = { ...input, objective, id: randomUUID(), sessionId, createdAt: Date.now() };
          // With a policy other than "auto" `accept` is not called at all. When it answers false,
          // the proposal falls back to asking the person; a goal that started at once is never
          // stored.
          const isStarted = policy === "auto" && accept(proposal);
          if (!isStarted) {
            // Stored before the asking, so that whoever is asked can already look it up by its id.
            made.set(proposal.id, { proposal, callId });
            ask(proposal);
          }
          const note = isStarted
            ? "已直接创建 Goal，后续轮次由 Goal 控制器接管"
            : "已提交给用户确认，先继续完成当前这一轮";
          // `accepted` says that the proposal was taken, not that a goal runs; the note tells the
          // agent which of the two it is.
          return jsonOutcome({ accepted: true, proposalId: proposal.id, policy, note });
        },
      }),
  };
}

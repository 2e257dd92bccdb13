/** With these an agent keeps the plan of its work, which the person sees as a graph. */
import { randomUUID } from "node:crypto";
import { defineAgentTool, jsonOutcome, type AgentTool } from "@riziro/agent-core/contract";
import {
  abandonment,
  annotateTaskDescription,
  impliedLinks,
  selectNextTask,
  TASK_STATUSES,
} from "@riziro/project-core";
import * as z from "zod";
import type { TaskGraphs } from ".";

const common = { server: "task-graph", effect: "reads" } as const;
const text = z.string();

/**
 * The tools are bound to one session: its id comes from here and is not part of their input, so an
 * agent cannot name another session's graph. Both load the graph first and change it only by
 * appending events.
 */
export function createTaskGraphTools(
  sessionId: string,
  { load, append }: Pick<TaskGraphs, "load" | "append">,
  isWaitingForOthers: (sessionId: string) => boolean,
): AgentTool[] {
  return [
    defineAgentTool({
      ...common,
      name: "riziro_task_create",
      description: "创建任务。依赖用 dependsOn 数组直填。用此工具替代 TaskCreate。",
      input: () =>
        z.object({
          subject: text.min(1).describe("任务标题"),
          description: text.optional().describe("任务说明"),
          dependsOn: z.array(text).optional().describe("必须先完成的任务 ID（此任务等它们完成才能开始）"),
        }),
      async run({ subject, description = "", dependsOn }) {
        // Hides the outer constant of the same name. Both events below share this id and time.
        const common = { taskId: randomUUID(), timestamp: Date.now() };
        const enrichedDescription = annotateTaskDescription(description, dependsOn ?? []);
        const graph = await load(sessionId);
        const current = selectNextTask(graph);
        const currentId = current.kind === "in_progress" ? current.task.id : undefined;
        // An empty list counts as an answer too: with [] the task depends on nothing, and links
        // are implied only if dependsOn was left out. A current task is passed on only when it is
        // in progress, not when it is merely the next to start.
        const links = dependsOn ? { dependsOn } : impliedLinks(graph, common.taskId, currentId);
        append(
          sessionId,
          { ...common, type: "task_created", payload: { subject, description: enrichedDescription, ...links } },
          { ...common, type: "task_session_linked", payload: { sessionId } },
        );
        return jsonOutcome({ task: { id: common.taskId, subject }, enrichedDescription });
      },
    }),
    defineAgentTool({
      ...common,
      name: "riziro_task_update",
      description: "更新任务状态/依赖/放弃。发现遗漏的依赖关系时在此补 dependsOn。用此工具替代 TaskUpdate。",
      input: () =>
        z.object({
          taskId: text.min(1).describe("要更新的任务 ID"),
          status: z.enum(TASK_STATUSES).optional().describe("新状态"),
          dependsOn: z.array(text).optional().describe("必须先完成的任务 ID（发现遗漏的依赖关系时在此补上）"),
          abandonReason: text.optional().describe("放弃原因"),
        }),
      async run({ taskId, status, dependsOn, abandonReason }) {
        const { nodes } = await load(sessionId);
        // Looks at own keys only, so an id such as "constructor" is not taken for a task. The
        // subject read further down relies on this check.
        if (!Object.hasOwn(nodes, taskId)) {
          const message = "当前会话任务图中不存在该任务，已拒绝写入。";
          return jsonOutcome({ error: "TASK_NOT_FOUND", taskId, message });
        }
        // Only completion has to wait for the others; a change to another status goes through
        // while they run.
        const isBlocked = status === "completed" && isWaitingForOthers(sessionId);
        const common = { taskId, timestamp: Date.now() };
        // Each field given adds its own event, in this order, and all go into one append. An empty
        // dependsOn still adds one, as an empty array is truthy, whereas an empty abandonReason
        // adds none.
        append(
          sessionId,
          ...(status && !isBlocked ? [{ ...common, type: "task_status_changed", payload: { newStatus: status } }] : []),
          ...(dependsOn ? [{ ...common, type: "task_updated", payload: { dependsOn } }] : []),
          ...(abandonReason ? [abandonment(taskId, common.timestamp, abandonReason)] : []),
        );
        const subject = nodes[taskId]!.subject;
        if (!isBlocked) return jsonOutcome({ taskId, updated: true, task: { id: taskId, subject } });
        // The refusal is returned as an ordinary outcome instead of being thrown, so the agent can
        // read why the task was not completed.
        return jsonOutcome({
          taskId,
          updated: false,
          completionBlocked: true,
          error: "RUNNING_DELEGATIONS",
          message: "仍有协作子会话运行中，任务保持进行中。",
        });
      },
    }),
  ];
}

import { isWholeDay } from "@riziro/shared/calendar-day";
import type { PlanningTodo } from "@riziro/shared/messages";
import { traitsOf, type AgentRuntime } from "@riziro/shared/sessions";

/**
 * "medium" is left out: snapshotOf falls back to 中 for whatever is not listed here.
 */
const priorities: Partial<Record<PlanningTodo["priority"], string>> = { high: "高", low: "低" };

/** The words with which an agent is sent to work on a todo. */
export function buildTodoAgentPrompt(todoId: string, runtime: AgentRuntime | undefined, todo?: PlanningTodo): string {
  const tool = traitsOf(runtime).namesServersOfTools ? "mcp__planning__get_todo" : "get_todo";
  return [
    `请处理关联的 Todo（ID: ${todoId}）。`,
    "",
    `开始前必须调用 \`${tool}({ id: "${todoId}" })\`，读取此 Todo 的原始最新信息（标题、说明、优先级、计划完成时间及关联上下文）。`,
    "",
    ...(todo ? ["当前 Todo 快照（仅作上下文，以上工具结果为准）：", ...snapshotOf(todo), ""] : []),
    "随后检查当前项目状态，并根据任务目标推进工作；需要澄清或遇到高风险操作时先询问用户。不要把 Todo 标记为完成，除非工作确实完成或用户明确要求。",
  ].join("\n");
}

const dueTimeText = (dueAt: number) =>
  isWholeDay(dueAt)
    ? new Date(dueAt).toLocaleDateString("zh-CN")
    : new Date(dueAt).toLocaleString("zh-CN", { hour12: false });

/**
 * A dueAt of 0 counts as no date, just like undefined.
 */
function snapshotOf({ title, notes, priority, dueAt, group, tags }: PlanningTodo): string[] {
  return [
    `- 标题：${title}`,
    ...(notes ? [`- 说明：${notes}`] : []),
    `- 优先级：${priorities[priority] ?? "中"}`,
    ...(dueAt ? [`- 计划完成时间：${dueTimeText(dueAt)}`] : []),
    ...(group ? [`- 分组：${group.name}`] : []),
    ...(tags.length > 0 ? [`- 标签：${tags.map(({ name }) => `#${name}`).join("、")}`] : []),
  ];
}

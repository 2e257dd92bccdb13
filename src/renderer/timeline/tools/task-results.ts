/*
 * Turns the result text of task tools and sub-agents into data, and condenses task results into a
 * short summary. The list and detail parsers feed both that summary and the cards, so the two
 * agree on what a text contains. Text without anything recognisable gives an empty list, undefined
 * or zero figures, which callers take as a sign to show something else or nothing.
 */
import { isRecord, parseJson } from "@riziro/shared";
import type { ToolCall } from "./tool-call";

export interface ListedTask {
  id: string;
  subject: string;
  status: string;
  description?: string;
  blocks?: string[];
}

function firstText(record: Record<string, unknown>, ...names: string[]): string {
  // The first string or number wins, even an empty string, which ends the search. Numbers become
  // text, so an id of 0 is "0" and still passes the check for a filled id.
  const value = names.map((name) => record[name]).find((each) => typeof each === "string" || typeof each === "number");
  return value === undefined ? "" : String(value);
}

/** From JSON, or from lines such as "#1 [pending] subject". */
export function parseTaskList(text: string): ListedTask[] {
  const json = parseJson(text);
  const list = isRecord(json) ? json.tasks : json;
  if (!Array.isArray(list)) {
    // For example "#3 [pending] 写文档 [blocked by #1, #2]" gives id "3" and subject "写文档（等待 #1,
    // #2）".
    const lines = [...text.matchAll(/^#(\S+) \[(\w+)\] (.+)$/gm)];
    return lines.map(([, id = "", status = "", subject = ""]) => ({
      id,
      subject: subject.replace(/ \[blocked by ([^\]]+)\]$/, "（等待 $1）"),
      status,
    }));
  }
  // Entries without an id or a subject are dropped, and so do not count in the totals.
  return list
    .filter(isRecord)
    .map((task) => ({
      id: firstText(task, "id", "taskId", "task_id"),
      subject: firstText(task, "subject", "title", "name", "description"),
      status: firstText(task, "status") || "pending",
    }))
    .filter(({ id, subject }) => id && subject);
}

export function parseTaskDetailText(text: string): ListedTask | undefined {
  // Lines that fit no pattern are passed over; when a field occurs twice, the later line wins.
  const task: ListedTask = { id: "", subject: "", status: "" };
  for (const line of text.split("\n").map((each) => each.trim())) {
    // "Task #4: 修复" gives id "4" and subject "修复". The heading is tested before the fields.
    const heading = /^task\b *#?([^:\s]+):?(.*)$/i.exec(line);
    const [, key = "", value = ""] = /^([a-z][a-z _-]*):(.*)$/i.exec(line) ?? [];
    const field = key.trim().toLowerCase();
    if (heading) Object.assign(task, { id: heading[1], subject: heading[2]!.trim() });
    else if (field === "status" || field === "description") task[field] = value.trim();
    else if (field === "blocks") task.blocks = value.match(/[^\s,#]+/g) ?? [];
  }
  // An empty list of blocks does not make a task by itself. Undefined lets the result card fall
  // back to the plain text.
  return task.id || task.subject || task.status || task.description || task.blocks?.length ? task : undefined;
}

export const taskStatuses = new Map<
  string,
  { label: string; tone: "neutral" | "primary" | "success" | "warning" | "danger" }
>([
  ["pending", { label: "待处理", tone: "neutral" }],
  ["in_progress", { label: "进行中", tone: "primary" }],
  ["completed", { label: "已完成", tone: "success" }],
  ["blocked", { label: "已阻塞", tone: "warning" }],
  ["deleted", { label: "已删除", tone: "danger" }],
  ["cancelled", { label: "已取消", tone: "danger" }],
  ["error", { label: "出错", tone: "danger" }],
]);

/** A sub-agent's report without the runtime's bookkeeping, and the figures from that. */
export function parseSubAgentResult(result: string) {
  // Without a usage block this is empty: the replacement below then removes nothing and the
  // figures are 0. Figures are looked up inside the block, so similar words in the report do not
  // count.
  const [block = ""] = /<usage>[^]*?<\/usage>/.exec(result) ?? [];
  const figure = (name: string) => Number(new RegExp(`${name}:\\s*(\\d+)`).exec(block)?.[1] ?? 0);
  return {
    text: result
      .replace(block, "")
      .replace(/agentId:.*\n?|<\/?output>/g, "")
      .trim(),
    usage: { durationMs: figure("duration_ms"), totalTokens: figure("total_tokens"), toolUses: figure("tool_uses") },
  };
}

/** What a look at the tasks has shown, for the line of its call. */
export function taskSummaryOf({ toolName, result = "", isError }: ToolCall): string {
  const task = toolName === "TaskGet" && !isError && parseTaskDetailText(result);
  if (task) {
    // Blocks 5, 6 and 7 are shortened to "关联 5 +2".
    const [first, ...more] = task.blocks ?? [];
    const related = first && `关联 ${first}${more.length > 0 ? ` +${more.length}` : ""}`;
    return [task.subject, taskStatuses.get(task.status)?.label, related].filter(Boolean).join(" · ");
  }
  const tasks = toolName === "TaskList" && !isError ? parseTaskList(result) : [];
  if (tasks.length === 0) return "";
  const count = (wanted: string) => tasks.filter(({ status }) => status === wanted).length;
  // The count itself is the filter, so a status with 0 tasks is left out. One completed and two
  // pending tasks give "1/3 已完成 · 2 待处理".
  const open = ["in_progress", "pending"]
    .filter(count)
    .map((status) => `${count(status)} ${taskStatuses.get(status)!.label}`);
  return [`${count("completed")}/${tasks.length} 已完成`, ...open].join(" · ");
}

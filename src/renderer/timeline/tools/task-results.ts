import { isRecord } from "@riziro/shared";
import { parseJson } from "./read-result";

export interface ListedTask {
  id: string;
  subject: string;
  status: string;
  description?: string;
  blocks?: string[];
}

function firstText(record: Record<string, unknown>, ...names: string[]): string {
  const value = names.map((name) => record[name]).find((each) => typeof each === "string" || typeof each === "number");
  return value === undefined ? "" : String(value);
}

/** From JSON, or from lines such as "#1 [pending] subject". */
export function parseTaskList(text: string): ListedTask[] {
  const json = parseJson(text);
  const list = isRecord(json) ? json.tasks : json;
  if (!Array.isArray(list)) {
    const lines = [...text.matchAll(/^#(\S+) \[(\w+)\] (.+)$/gm)];
    return lines.map(([, id = "", status = "", subject = ""]) => ({ id, subject, status }));
  }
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
  const task: ListedTask = { id: "", subject: "", status: "" };
  for (const line of text.split("\n").map((each) => each.trim())) {
    const heading = /^task\b *#?([^:\s]+):?(.*)$/i.exec(line);
    const [, key = "", value = ""] = /^([a-z][a-z _-]*):(.*)$/i.exec(line) ?? [];
    const field = key.trim().toLowerCase();
    if (heading) Object.assign(task, { id: heading[1], subject: heading[2]!.trim() });
    else if (field === "status" || field === "description") task[field] = value.trim();
    else if (field === "blocks") task.blocks = value.match(/[^\s,#]+/g) ?? [];
  }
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

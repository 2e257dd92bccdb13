/** What a call is given, as people read it before they allow it: on a page or in a chat. */
import type { EveryField } from "../fields";
import type { CalendarEventInput, PermissionRequest, TodoInput, TodoUpdate } from "../messages";
import { labelOfOwnTool } from "../product-tools";

type Call = Pick<PermissionRequest, "toolName" | "toolInput">;

/** Characters that show as nothing, or turn the text around them: with them a command would not be what it looks like. */
const unseen = /(?![\n\t])[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu;
export const spelledOut = (text: string) => text.replace(unseen, (each) => `\\u{${each.codePointAt(0)!.toString(16)}}`);

/** The product's own tools take moments as milliseconds, which says nothing to people. */
export const withDates = (name: string, value: unknown) =>
  typeof value === "number" && name.endsWith("At") ? new Date(value).toLocaleString("zh-CN") : value;

/** An id alone tells nothing to people, and the description names what it stands for. */
export const isDescribed = ({ toolName, toolInput }: Call) =>
  Object.keys(toolInput).every((key) => key === "id" || key === "tabId") && labelOfOwnTool(toolName) !== undefined;

/** What the tools for todos and the calendar are given, in the words of their pages. An id would say nothing. */
const planned = {
  title: "标题",
  notes: "备注",
  startAt: "开始",
  endAt: "结束",
  allDay: "全天",
  dueAt: "计划日期",
  priority: "优先级",
  status: "状态",
  reminders: "提醒",
} satisfies EveryField<
  TodoInput & TodoUpdate & CalendarEventInput,
  "id" | "expectedUpdatedAt" | "groupId" | "tagIds" | "todoId" | "workspaceId" | "sessionId"
>;
/** The description names the record. */
const saidElsewhere = new Set(["id", "expectedUpdatedAt"]);
const values: Readonly<Record<string, string>> = {
  true: "是",
  false: "否",
  null: "清除",
  low: "低",
  medium: "中",
  high: "高",
  open: "未完成",
  completed: "已完成",
};

/** Undefined when anything in it would be left out, or read otherwise than it is. */
export function plannedRows({ toolName, toolInput }: Call): [name: string, value: string][] | undefined {
  if (!toolName.startsWith("mcp__planning__") || !labelOfOwnTool(toolName)) return undefined;
  const rows: [string, string][] = [];
  for (const [key, value] of Object.entries(toolInput)) {
    if (saidElsewhere.has(key)) continue;
    const parts = key === "reminders" && Array.isArray(value) ? value.map((one: unknown) => timeOf(one)) : [value];
    const name = Object.hasOwn(planned, key) && planned[key as keyof typeof planned];
    if (!name || parts.some((part) => typeof part === "object" && part !== null)) return undefined;
    const isFree = key === "title" || key === "notes";
    rows.push([name, parts.map((part) => (isFree ? String(part) : (values[String(part)] ?? String(part)))).join("、")]);
  }
  return rows;
}
const timeOf = (reminder: unknown): unknown => {
  const { triggerAt, ...others } = Object(reminder) as Record<string, unknown>;
  return typeof triggerAt === "string" && Object.keys(others).length === 0 ? triggerAt : reminder;
};

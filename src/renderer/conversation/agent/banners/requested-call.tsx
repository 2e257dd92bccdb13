import type { EveryField } from "@riziro/shared";
import type { CalendarEventInput, PermissionRequest, TodoInput, TodoUpdate } from "@riziro/shared/messages";
import { labelOfOwnTool } from "@riziro/shared/product-tools";
import { Fragment } from "react";
import { ChangePreview } from "../../../timeline";
import { useEditLines } from "./use-edit-lines";

const deeds: Readonly<Record<string, string>> = {
  Read: "读取文件",
  Edit: "编辑文件",
  MultiEdit: "编辑文件",
  Write: "写入文件（如已存在，将被覆盖）",
};
const FEW_LINES = 3;
const block =
  "rounded-md border border-border bg-background px-3 py-2 font-mono text-control whitespace-pre-wrap wrap-anywhere";

/** Characters that show as nothing, or turn the text around them: with them a command would not be what it looks like. */
const unseen = /(?![\n\t])[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu;
const spelledOut = (text: string) => text.replace(unseen, (each) => `\\u{${each.codePointAt(0)!.toString(16)}}`);

/** The product's own tools take moments as milliseconds, which says nothing to people. */
const withDates = (name: string, value: unknown) =>
  typeof value === "number" && name.endsWith("At") ? new Date(value).toLocaleString("zh-CN") : value;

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
function plannedRows(input: Readonly<Record<string, unknown>>): [name: string, value: string][] | undefined {
  const rows: [string, string][] = [];
  for (const [key, value] of Object.entries(input)) {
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

/** The way to the working folder is long and says nothing. A path that leaves it again is shown whole. */
function shownPath(path: string, cwd: string): string {
  const inside = path.startsWith(cwd) ? path.slice(cwd.length) : "";
  return /^[/\\]/.test(inside) && !inside.split(/[/\\]/).includes("..") ? `.${inside}` : path;
}

/** Exactly what would be done, and nothing of it cut off. */
export function RequestedCall({ request }: { request: PermissionRequest }) {
  const { toolName, command, toolInput, description, cwd } = request;
  const change = useEditLines(request);
  if (command !== undefined) {
    // The end of a long one may lie below what is in sight.
    const lineCount = command.split("\n").length;
    return (
      <>
        {lineCount > FEW_LINES && <p className="text-caption text-muted-foreground">共 {lineCount} 行</p>}
        <pre className={block}>{spelledOut(command)}</pre>
      </>
    );
  }
  // An id alone tells nothing to people, and the description names what it stands for.
  const isNamed =
    Object.keys(toolInput).every((key) => key === "id" || key === "tabId") && labelOfOwnTool(toolName) !== undefined;
  if (isNamed || Object.keys(toolInput).length === 0) return <p className="wrap-anywhere">{spelledOut(description)}</p>;
  const { description: task, prompt, subagent_type: _kind, ...rest } = toolInput;
  if (toolName === "Agent" && typeof task === "string" && typeof prompt === "string") {
    return (
      <>
        <p className="wrap-anywhere">委派子任务：{spelledOut(task)}</p>
        <pre className={block}>{spelledOut(prompt)}</pre>
        {Object.keys(rest).length > 0 && <pre className={block}>{spelledOut(JSON.stringify(rest, null, 2))}</pre>}
      </>
    );
  }
  const rows = toolName.startsWith("mcp__planning__") && labelOfOwnTool(toolName) ? plannedRows(toolInput) : undefined;
  if (rows) {
    return (
      <>
        <p className="wrap-anywhere">{spelledOut(description)}</p>
        <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1 text-control">
          {rows.map(([name, value]) => (
            <Fragment key={name}>
              <dt className="text-muted-foreground">{name}</dt>
              <dd className="whitespace-pre-wrap wrap-anywhere">{spelledOut(value)}</dd>
            </Fragment>
          ))}
        </dl>
      </>
    );
  }
  const { file_path: path, replace_all: replacesAll } = toolInput;
  if (typeof path !== "string" || !Object.hasOwn(deeds, toolName)) {
    return (
      <>
        <p className="wrap-anywhere">{spelledOut(description)}</p>
        <pre className={block}>
          {spelledOut(JSON.stringify(toolInput, labelOfOwnTool(toolName) ? withDates : undefined, 2))}
        </pre>
      </>
    );
  }
  const shown = shownPath(path, cwd);
  const nameStart = shown.search(/[^/\\]*$/);
  return (
    <>
      <p className="break-all" title={path}>
        {deeds[toolName]}
        {replacesAll === true && "（替换每一处）"}：
        <span className="font-mono text-caption text-muted-foreground">{spelledOut(shown.slice(0, nameStart))}</span>
        <span className="font-mono font-medium">{spelledOut(shown.slice(nameStart))}</span>
      </p>
      {toolName !== "Read" && (
        // The banner scrolls as a whole.
        <div className="**:max-h-none">
          <ChangePreview toolName={toolName} input={change} />
        </div>
      )}
    </>
  );
}

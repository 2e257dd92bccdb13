import type { ToolCall } from "./tool-activity";

const names: Readonly<Record<string, readonly [running: string, done: string]>> = {
  web_search: ["正在搜索网页", "搜索网页"],
  web_fetch: ["正在读取网页", "读取网页"],
  suggest_agent_mode: ["正在考虑 Agent 模式", "推荐 Agent 模式"],
};
/** The part of a tool's input that says what the call is about. */
const subjects = ["query", "url", "path", "file_path", "command", "name"];

/** What a call does, in one line. */
export function toolLabel({ toolName, isDone, input }: Pick<ToolCall, "toolName" | "isDone" | "input">): string {
  const label = Object.hasOwn(names, toolName)
    ? names[toolName]![isDone ? 1 : 0]
    : `${isDone ? "调用" : "正在调用"} ${toolName}`;
  const values = typeof input === "object" && input !== null ? (input as Record<string, unknown>) : {};
  const subject = subjects.map((key) => values[key]).find((value) => typeof value === "string" && value !== "");
  return typeof subject === "string" ? `${label}：${subject.slice(0, 80)}` : label;
}

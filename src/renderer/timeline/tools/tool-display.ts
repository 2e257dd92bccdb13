import { FileText, Globe, Wrench, type LucideIcon } from "lucide-react";
import type { ToolCall } from "../chat/message/tool-activity";

interface ToolDisplay {
  Icon: LucideIcon;
  label: string;
  runningLabel: string;
}

const search = { Icon: Globe, deed: "搜索网页" };
const known = new Map([
  ["web_search", search],
  ["WebSearch", search],
  ["WebFetch", { Icon: FileText, deed: "读取网页" }],
]);

/** The part of a tool's input that says what the call is about. */
const subjects = ["query", "url", "path", "file_path", "command", "name"];

/** What a call does, in one line. `ownName` is what the user has called a tool of their own. */
export function toolDisplay(
  { toolName, input }: Pick<ToolCall, "toolName" | "input">,
  ownName = toolName,
): ToolDisplay {
  const { Icon, deed } = known.get(toolName) ?? { Icon: Wrench, deed: `调用 ${ownName}` };
  const values = typeof input === "object" && input !== null ? (input as Record<string, unknown>) : {};
  const subject = [...subjects.map((key) => values[key]), ...Object.values(values)].find(
    (value) => typeof value === "string" && value !== "",
  );
  const label = typeof subject === "string" ? `${deed}：${subject.slice(0, 200)}` : deed;
  return { Icon, label, runningLabel: `正在${label}` };
}

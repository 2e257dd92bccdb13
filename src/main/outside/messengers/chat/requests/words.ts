/** Requests of agents as a chat reads them. */
import type { PermissionRequest } from "@riziro/shared/messages";
import {
  byKind,
  hasPlaces,
  isDescribed,
  noticeOfRequest,
  plannedRows,
  spelledOut,
  withDates,
  type PersonRequest,
} from "@riziro/shared/permissions";
import { plainTextOf } from "@riziro/shared/plain-text";
import { labelOfOwnTool } from "@riziro/shared/product-tools";

interface Telling {
  /** Which of its questions is asked now. */
  place?: number;
  /** Several people talk there, and only who calls the bot is heard. */
  isInGroup?: boolean | undefined;
}

export function textOfRequest(
  request: PersonRequest,
  sessionTitle: string | undefined,
  { place = 0, isInGroup = false }: Telling = {},
): string {
  const asked = request.kind === "question" ? { ...request, questions: [request.questions[place]!] } : request;
  const { title, body } = noticeOfRequest(asked, sessionTitle);
  const last = `发送 /stop 停止。${isInGroup ? "在群里请先 @ 我。" : ""}`;
  return [`⏸️ ${title}：${body}`, ...linesOf(asked), last].join("\n");
}

const linesOf = byKind<string[]>({
  question({ questions: [question] }) {
    const isNumbered = hasPlaces(question!);
    const options = question!.options.map(
      ({ label, description }, index) =>
        `${isNumbered ? `${index + 1}.` : "·"} ${plainTextOf(label)}${description ? `：${plainTextOf(description)}` : ""}`,
    );
    const several = question!.multiSelect ? "（可以多选）" : "";
    return [...options, `回复${isNumbered ? "序号或" : ""}选项${several}，也可以写自己的回答。`];
  },
  permission(request) {
    const { warning, alwaysAllows } = request;
    return [
      ...linesOfCall(request),
      ...(warning ? [`⚠️ ${warning}`] : []),
      "回复“允许”或“拒绝”，也可以直接写出要怎么做。",
      ...(alwaysAllows ? [`回复“总是允许”，本次会话不再询问：${alwaysAllows}`] : []),
    ];
  },
  plan({ plan }) {
    const words = plan?.trim();
    return [...(words ? ["", words, ""] : []), "回复“同意”开始执行，回复“拒绝”放弃，也可以直接写出要改的地方。"];
  },
});

/** With the description, exactly what would be done. */
function linesOfCall(request: PermissionRequest): string[] {
  const { toolName, toolInput, command, description } = request;
  if (command !== undefined) return description.includes(command.trim()) ? [] : [spelledOut(command)];
  if (isDescribed(request)) return [];
  const shown = labelOfOwnTool(toolName) ? withDates : (_: string, value: unknown) => value;
  const textOf = (value: unknown) => (typeof value === "string" ? value : JSON.stringify(value, shown));
  const rows =
    plannedRows(request) ?? Object.entries(toolInput).map(([name, value]) => [name, textOf(shown(name, value))]);
  // What follows in a value stands further in, so that no line of it looks like another name.
  return rows.map(([name, value]) => spelledOut(`${name}: ${value}`).replaceAll("\n", "\n  "));
}

/** Requests of agents as a chat reads them. */
import type { UserQuestion } from "@riziro/shared/messages";
import { noticeOfRequest, type PersonRequest } from "@riziro/shared/permissions";
import { plainTextOf } from "@riziro/shared/plain-text";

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
  const question = "questions" in request ? request.questions[place]! : undefined;
  const { title, body } = noticeOfRequest(question ? { ...request, questions: [question] } : request, sessionTitle);
  const last = `发送 /stop 停止。${isInGroup ? "在群里请先 @ 我。" : ""}`;
  return [`⏸️ ${title}：${body}`, ...linesOf(request, question), last].join("\n");
}

function linesOf(request: PersonRequest, question: UserQuestion | undefined): string[] {
  if (question) {
    const options = question.options.map(
      ({ label, description }, index) =>
        `${index + 1}. ${plainTextOf(label)}${description ? `：${plainTextOf(description)}` : ""}`,
    );
    return [...options, `回复序号或选项${question.multiSelect ? "（可以多选）" : ""}，也可以写自己的回答。`];
  }
  if ("toolName" in request) {
    const { command, description, warning, alwaysAllows } = request;
    return [
      ...(command && !description.includes(command.trim()) ? [command] : []),
      ...(warning ? [`⚠️ ${warning}`] : []),
      "回复“允许”或“拒绝”，也可以直接写出要怎么做。",
      ...(alwaysAllows ? [`回复“总是允许”，本次会话不再询问：${alwaysAllows}`] : []),
    ];
  }
  const plan = "plan" in request ? request.plan?.trim() : undefined;
  return [...(plan ? ["", plan, ""] : []), "回复“同意”开始执行，回复“拒绝”放弃，也可以直接写出要改的地方。"];
}

/** Requests of agents as a chat reads them, and what people write there to answer them. */
import type { UserQuestion } from "@riziro/shared/messages";
import { answerToQuestion, noticeOfRequest, type PersonRequest } from "@riziro/shared/permissions";
import { plainTextOf } from "@riziro/shared/plain-text";

type Verdict = "allow" | "always" | "deny";

const VERDICTS: readonly (readonly [Verdict, RegExp])[] = [
  ["always", /^(?:本次会话)?(?:总是|始终|一直|都)(?:允许|同意|可以)$/],
  ["deny", /^(?:拒绝|不(?:允许|同意|批准|可以|行|要|用|对)?|别|否|取消|算了|no|n)(?:了|的|吧)?$/],
  ["allow", /^(?:允许|同意|批准|确认|可以|好|行|是|对|嗯+|继续|执行|没问题|okay|ok|yes|y)(?:的|了|吧|啊|呀|执行)*$/],
];

/** Undefined for whoever says more than that. */
export function verdictIn(text: string): Verdict | undefined {
  const said = text
    .normalize("NFKC")
    .toLowerCase()
    .replace(/[👍👌✅]/gu, "好")
    .replace(/[\p{P}\p{S}\p{M}\s]/gu, "");
  return VERDICTS.find(([, words]) => words.test(said))?.[0];
}

const plain = (text: string) => plainTextOf(text).normalize("NFKC").trim().toLowerCase();

/** The options that somebody has named, by their numbers or words. None when they say something of their own. */
export function optionsIn({ options, multiSelect }: UserQuestion, text: string): string[] {
  const find = (said: string) =>
    options.find(({ label }) => plain(label) === plain(said)) ??
    (/^\d+$/.test(said) ? options[Number(said) - 1] : undefined);
  const whole = find(text.normalize("NFKC").trim());
  if (whole) return [whole.label];
  const parts = text
    .normalize("NFKC")
    .split(/[\s,、;.。和]+/)
    .filter(Boolean);
  const found = parts.flatMap((part) => find(part)?.label ?? []);
  return found.length === parts.length && (multiSelect || found.length === 1) ? found : [];
}

export function answerIn(question: UserQuestion, text: string): string {
  const selected = optionsIn(question, text);
  return answerToQuestion(question, selected, selected.length > 0 ? "" : text);
}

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

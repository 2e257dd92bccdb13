/** All that a person can say to a request, in the same words wherever they are asked: on a page, a phone or in a chat. */
import type {
  AnswerTo,
  PermissionRequest,
  PersonAnswer,
  PersonRequest,
  RequestKind,
  RequestOf,
  UserQuestion,
} from "../messages";
import { plainTextOf } from "../plain-text";
import { spelledOut } from "./requested-call";

type PermissionChoice = AnswerTo["permission"] & { label: string };

export const permissionChoices = ({ alwaysAllows }: Pick<PermissionRequest, "alwaysAllows">): PermissionChoice[] => [
  { label: "拒绝", behavior: "deny", alwaysAllow: false },
  ...(alwaysAllows ? [{ label: "本次会话总是允许", behavior: "allow" as const, alwaysAllow: true }] : []),
  { label: "允许", behavior: "allow", alwaysAllow: false },
];

interface PlanChoice extends Pick<AnswerTo["plan"], "action"> {
  label: string;
  description: string;
}

/** "feedback" needs the person's words. */
export const PLAN_CHOICES: readonly PlanChoice[] = [
  { action: "approve_auto", label: "批准并完全自动执行", description: "后续工具调用全部自动允许" },
  { action: "approve_edit", label: "批准并自动审批", description: "使用 SDK 自动审批器判断后续操作" },
  { action: "deny", label: "拒绝计划", description: "直接拒绝，Agent 不会执行计划" },
  { action: "feedback", label: "提供修改意见", description: "告诉 Agent 需要调整什么" },
];

/** What the agent is told: the chosen options in their order, then the person's own words. Empty: not answered yet. */
export function answerToQuestion({ options }: UserQuestion, selected: readonly string[], ownWords = ""): string {
  const labels = options.map(({ label }) => label).filter((label) => selected.includes(label));
  return [...labels, ownWords.trim()].filter(Boolean).join(", ");
}

/** What the model is told of a call that the person has refused. A page knows such a call by it. */
export const REFUSED_BY_PERSON = "用户拒绝了此操作。不要换一种方式去做同一件事；请改用别的方案，或询问用户";

/** The call is not refused: the agent shall make it again when it has read its folder's instructions. */
export const HELD_FOR_INSTRUCTIONS =
  "Riziro 正在为该项目子目录激活受信任的 AGENTS.md / legacy CLAUDE.md 指令；请在下一轮收到指令后重试此工具调用。";

export type { PersonRequest };

/** What there is for each kind of request. A new kind is asked for wherever it needs a row. */
type ByKind<Answer, Arguments extends unknown[] = []> = {
  readonly [Kind in RequestKind]: (request: RequestOf<Kind>, ...rest: Arguments) => Answer;
};
export const byKind =
  <Answer, Arguments extends unknown[] = []>(rows: ByKind<Answer, Arguments>) =>
  (request: PersonRequest, ...rest: Arguments): Answer =>
    (rows[request.kind] as (request: PersonRequest, ...rest: Arguments) => Answer)(request, ...rest);

/** An answer in the form of its request. */
export const answerTo = <Kind extends RequestKind>(request: RequestOf<Kind>, answer: AnswerTo[Kind]): PersonAnswer => {
  const { kind, requestId, sessionId, runId } = request;
  return { kind, requestId, sessionId, runId, ...answer } as PersonAnswer;
};

const noticeOf = byKind<readonly [title: string, what: string]>({
  permission: ({ description }) => ["Agent 需要确认", spelledOut(description)],
  question: ({ questions }) => ["Agent 等待你的回答", plainTextOf(questions[0]?.question ?? "")],
  plan: () => ["Agent 计划待审批", "已完成计划，请选择如何继续"],
});

/** For somebody who looks elsewhere while an agent waits for them. */
export function noticeOfRequest(request: PersonRequest, sessionTitle = "未命名会话"): { title: string; body: string } {
  const [title, what] = noticeOf(request);
  return { title, body: `[${sessionTitle}] ${what}` };
}

/** The sessions whose agents wait for the person. */
export const waitingSessions = (requests: readonly PersonRequest[]): ReadonlySet<string> =>
  new Set(requests.map(({ sessionId }) => sessionId));

/** What a page asks, for whoever does not see the page: the person in a chat, on a phone or in the session, and the agent. */
import { shortened } from "@riziro/shared";
import type { BrowserDialog, UserQuestion } from "@riziro/shared/messages";
import { saidToConsent, saidToPermission } from "@riziro/shared/permissions";
import type { Answer } from "./dialogs";

const MOST_WORDS = 1000;
const agreements: Readonly<Record<string, string>> = { beforeunload: "离开网页", resubmit: "重新提交" };
const REFUSAL = "不要";

const wordsOf = ({ type, message }: BrowserDialog) =>
  shortened(message.trim(), MOST_WORDS) || (type === "beforeunload" ? "离开这个网页吗？没保存的内容会丢失。" : "");
/** Nothing that a page says is a picture, a link or a heading here. */
const inMarkdown = (text: string) => text.replace(/[\\`*_[\]<>#|~$&!]/g, "\\$&").replaceAll("\n", "\\\n");

/** Undefined for what nobody may say in a conversation, such as a password. */
export function questionOf(dialog: BrowserDialog): UserQuestion | undefined {
  const { type, origin = "", defaultPrompt = "" } = dialog;
  if (type === "login") return undefined;
  const labels =
    type === "alert"
      ? ["知道了"]
      : type === "prompt"
        ? [...(defaultPrompt && defaultPrompt !== REFUSAL ? [defaultPrompt] : []), REFUSAL]
        : [agreements[type] ?? "确定", REFUSAL];
  const host = URL.parse(origin)?.host || origin;
  const says = type === "alert" ? "提示" : "在问";
  return {
    header: "网页",
    question: `网页 ${inMarkdown(host)} ${says}：${inMarkdown(wordsOf(dialog))}`,
    options: labels.map((label) => ({ label })),
    multiSelect: false,
    isConsent: type !== "alert" && type !== "prompt",
  };
}

/** Undefined when they have said neither yes nor no. */
export function answerOf(dialog: BrowserDialog, question: UserQuestion, said: string): Answer | undefined {
  if (dialog.type === "alert") return { accept: true };
  if (dialog.type === "prompt") {
    const meant = saidToPermission({}, said);
    return meant?.behavior === "deny" && !meant.isWish ? { accept: false } : { accept: true, promptText: said };
  }
  const meant = saidToConsent(question, said);
  return meant && { accept: meant.behavior === "allow", ...(meant.isWish && { said }) };
}

/** For the agent whose step it has held up. Without an answer nobody was there. */
export function outcomeOf(dialog: BrowserDialog, answer: Answer | undefined): string {
  const outcome = !answer
    ? "没有人回答，按取消处理了"
    : dialog.type === "alert"
      ? "用户已经看到"
      : answer.accept
        ? "用户已经同意"
        : answer.said
          ? `用户没有同意，而是说：${answer.said}`
          : "用户没有同意";
  return `网页弹出：“${wordsOf(dialog)}”。${outcome}。`;
}

/** For an agent that cannot go on. */
export const waitsForPerson = (dialog: BrowserDialog | null): string =>
  `网页正在等待确认。请在对应浏览器页面回应提示，或停止该页操作后再继续。${dialog && wordsOf(dialog) ? `\n网页弹出：“${wordsOf(dialog)}”` : ""}`;

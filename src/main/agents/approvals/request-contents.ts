/** What the person is shown of a call. The input comes from a model, so nothing in it is taken for granted. */
import { basename, dirname } from "node:path";
import type { AgentTool, ToolInput } from "@riziro/agent-core/contract";
import { isRecord, shortened } from "@riziro/shared";
import type { PermissionRequest, PlanAllowedPrompt, UserQuestion } from "@riziro/shared/messages";
import { runsFile } from "@riziro/shared/permissions";
import { labelOfOwnTool, readableToolName } from "@riziro/shared/product-tools";
import { MOST_COUNTED } from "./file-changes";
import { isShell, pathOf, type ToolCall } from "./input-guards";
import { BROWSER } from "./inspect-call";
import type { AgentGrant } from "@riziro/shared/sessions";
import type { CallFacts } from "./verdict";

/**
 * Holds for the preview of each option by itself, not for all of them together.
 */
const MAX_PREVIEW_LENGTH = 10_000;

const textOrNothing = (value: unknown) => (typeof value === "string" ? value : undefined);
/**
 * Anything but an array counts as an empty list, and entries that are no records are dropped, so
 * callers can take fields from what is left without a check.
 */
const recordsOf = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);

/**
 * Keyed by every concern, so a new one does not compile until it has its text here. The one for
 * settings ends in a colon because describeCall puts the culprit on the line below.
 */
const warnings: Record<NonNullable<CallFacts["concern"]>, string> = {
  secret: "可能触及密钥或登录凭据，读到的内容会发送给模型。",
  leak: "这个会话读过密钥或登录凭据，这一步会向外发送内容。",
  unknown: "无法确认它会读到哪些文件。",
  configuration: "可能改动 Riziro 自己的配置。",
  startup: "可能改动 Git 或 Shell 的配置、钩子，其中的命令以后会自动运行。",
  dangerous: "这条命令可能删除数据、访问外部或难以撤销。",
  final: "删除后无法恢复。",
  settings: "这条命令会听从这个项目里的文件，它可能启动其他程序、改写文件或把密钥发给别人，或无法确认不会：",
  repository: "这个仓库的 Git 配置会启动其他程序或连接别的服务器，或无法确认不会。",
};

const endedWarning = "这个会话读过密钥或登录凭据，之前的「总是允许」不再有效，请重新确认。";

/**
 * The more special case goes first: a grant without a command names its file, else its folder,
 * else only the action. With a command, "npm test" for the folder "/work/app" reads "在 app 里运行的
 * npm test 命令".
 */
function scopeOf({ toolName, command, isExact, folder, file }: AgentGrant, action: string): string {
  if (toolName === BROWSER) return "使用内置浏览器";
  if (!command) return file ? `写入 ${basename(file)}` : folder ? `写入 ${folder} 里的文件` : action;
  const what = isExact ? `一字不差的「${shortened(command, LONGEST_COMMAND)}」` : `${command} 命令`;
  const where = folder ? `在 ${basename(folder)} 里运行的 ` : "";
  return where + what + (runsFile(command) ? "（包括以后改写的内容）" : "");
}

/**
 * Also the limit for the names of files and for culprits.
 */
const LONGEST_COMMAND = 100;
const MOST_NAMED = 3;

/**
 * Needs at least one name: with an empty list, the test for folders would hold for nothing.
 * describeCall looks at the length before.
 */
function whatGoes(removed: readonly string[]): string {
  // A list this long may have been cut off, so it gives no exact number.
  const count = removed.length < MOST_COUNTED ? removed.length : `${MOST_COUNTED} 多`;
  // Empty folders are the names that end in "/"; a single file among them makes all of them "文件".
  const what = removed.every((name) => name.endsWith("/")) ? "空文件夹" : "文件";
  // One file of each folder first, so that no folder goes unnamed behind the many files of another.
  const folders = removed.map((name) => dirname(name));
  const isFirst = (_: string, at: number) => folders.indexOf(folders[at]!) === at;
  // A set keeps the order in which names came and drops repeats. From a/1, a/2, a/3, b/1 the first
  // of each folder are a/1 and b/1, then the rest follows, so a/1, b/1 and a/2 are named.
  const shown = new Set([...removed.filter(isFirst).slice(0, MOST_NAMED), ...removed]);
  const names = [...shown].slice(0, MOST_NAMED).map((name) => shortened(name, LONGEST_COMMAND));
  return `删除 ${count} 个你的${what}：${names.join("、")}${removed.length > MOST_NAMED ? " …" : ""}`;
}

/** What it was may be gone, or may never have been. */
function subjectOf(tool: Pick<AgentTool, "subjectOf"> | undefined, input: ToolInput): string | undefined {
  // The tool gets the model's input as it came and may throw on it; the description then does
  // without a subject.
  try {
    return tool?.subjectOf?.(input);
  } catch {
    return undefined;
  }
}

type Shown = "toolName" | "command" | "description" | "dangerLevel" | "warning" | "alwaysAllows" | "sdkDescription";

export function describeCall(
  { toolName, input }: ToolCall,
  { effect, concern, culprit, removed, grants, hasEnded }: CallFacts & { hasEnded?: boolean },
  tool?: Pick<AgentTool, "title" | "subjectOf">,
): Pick<PermissionRequest, Shown> {
  // Without a label or title, the description names only the tool, and the subject is left out.
  const action = labelOfOwnTool(toolName) ?? tool?.title;
  const command = isShell(toolName) ? textOrNothing(input.command) : undefined;
  // An empty command gives "", which stops the search here and is filtered out of the description
  // below.
  const subject = command?.trim().split("\n", 1)[0] ?? pathOf(input) ?? subjectOf(tool, input);
  // Not knowing what a call reads is no known harm, so "unknown" alone raises the level to
  // "normal" and no further.
  const isGrave = concern !== undefined && concern !== "unknown";
  // A concern's text goes before the note on ended grants, and a list of what would be removed
  // takes the place of that text. The culprit is left out when it is the whole command, which the
  // request shows anyway.
  return {
    toolName,
    command,
    description: action ? [action, subject].filter(Boolean).join(": ") : `使用工具: ${readableToolName(toolName)}`,
    dangerLevel: isGrave ? "dangerous" : effect === "acts" || concern ? "normal" : "safe",
    warning: concern
      ? (removed?.length ? whatGoes(removed) : warnings[concern]) +
        (culprit && culprit !== command?.trim()
          ? `
${shortened(culprit, LONGEST_COMMAND)}`
          : "")
      : hasEnded
        ? endedWarning
        : undefined,
    alwaysAllows: grants?.map((grant) => scopeOf(grant, action ?? readableToolName(toolName))).join("、"),
    sdkDescription: command === undefined ? undefined : textOrNothing(input.description),
  };
}

/** Answers go by the question's wording, so of two that read the same only one would get its own. */
export function withDistinctQuestions(input: ToolInput): ToolInput {
  // Counts each wording so far: two questions "Go on?" become "Go on?" and "Go on?（2）". Those
  // without any wording count as the same one.
  const times = new Map<string, number>();
  const questions = recordsOf(input.questions).map((each) => {
    const question = textOrNothing(each.question) ?? "";
    const count = (times.get(question) ?? 0) + 1;
    times.set(question, count);
    return count > 1 ? { ...each, question: `${question}（${count}）` } : each;
  });
  // Fewer wordings than questions means that one was renamed; otherwise the input goes back
  // untouched.
  return times.size < questions.length ? { ...input, questions } : input;
}

/**
 * Wrong types become empty or missing fields instead of errors, and only a real `true` allows
 * several answers. The list may come out empty, which the caller has to refuse.
 */
export function parseQuestions({ questions }: ToolInput): UserQuestion[] {
  return recordsOf(questions).map(({ question, header, options, multiSelect }) => ({
    question: textOrNothing(question) ?? "",
    header: textOrNothing(header),
    options: recordsOf(options).map(({ label, description, preview }) => ({
      label: textOrNothing(label) ?? "",
      description: textOrNothing(description),
      preview: textOrNothing(preview)?.slice(0, MAX_PREVIEW_LENGTH),
    })),
    multiSelect: multiSelect === true,
  }));
}

/**
 * An entry without a tool is taken for Bash; one without a prompt is dropped, as it would tell the
 * person nothing.
 */
export function parseAllowedPrompts({ allowedPrompts }: ToolInput): PlanAllowedPrompt[] {
  return recordsOf(allowedPrompts)
    .map(({ tool, prompt }) => ({ tool: textOrNothing(tool) ?? "Bash", prompt: textOrNothing(prompt) ?? "" }))
    .filter(({ prompt }) => prompt !== "");
}

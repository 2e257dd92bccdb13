/** What the line of a call says of how it has ended. */
import { HELD_FOR_INSTRUCTIONS, REFUSED_BY_PERSON } from "@riziro/shared/permissions";
import { STARTED_IN_BACKGROUND } from "@riziro/shared/tool-answers";
import { isErrorLine, plainOutput } from "./file-results";
import type { ToolCall } from "./tool-call";
import { isShell } from "./tool-display";

/** How the host and each runtime end a call that a stop has overtaken. */
const stopped = /^(操作已中止$|Operation aborted$|The user doesn't want to proceed with this tool use\.)/;
/** One runtime puts these words before what the command had written until then, the other behind. */
const commandStopped = /^Command aborted(?=\n|$)|(?<=\n)Command aborted$/;
const wasStopped = ({ isError, result = "" }: ToolCall) =>
  isError && (stopped.test(result) || commandStopped.test(result));

const STOPPED = "这一步在结束之前被停止了，可能已经执行了一部分。";
const UNANSWERED = "还没有等到答复，这一轮就停止了。";
const HELD = "这个目录有自己的项目指令（AGENTS.md 或 CLAUDE.md）。这一步没有执行，Agent 读过指令后会重新决定。";

/** The result, with words for the person in place of those that are meant for the model alone. */
export function shownResultOf(call: ToolCall): string {
  const { toolName, isError, result = "" } = call;
  if (isError && result === HELD_FOR_INSTRUCTIONS) return HELD;
  if (!wasStopped(call)) return result;
  if (toolName === "AskUserQuestion" || toolName === "ExitPlanMode") return UNANSWERED;
  return stopped.test(result) ? STOPPED : result.replace(commandStopped, STOPPED);
}

/** What the person has decided about the call. The model is told of a "no" by an error, but nothing has failed. */
export function decisionOn(call: ToolCall): string | undefined {
  const { toolName, isDone, isError, result } = call;
  if (wasStopped(call)) return toolName === "AskUserQuestion" ? "未回答" : "已取消";
  if (isError && result === HELD_FOR_INSTRUCTIONS) return "先读取该目录的项目指令";
  if (toolName === "ExitPlanMode" && isDone) return isError ? "未批准" : "已批准";
  return isError && result === REFUSED_BY_PERSON ? "已拒绝" : undefined;
}

/** The call went wrong by itself. A "no" of the person, or their stop, is no failure. */
export const hasFailed = (call: ToolCall): boolean => call.isError && !decisionOn(call);

/** Lines that a runtime adds to a command's output for the model. */
const runtimeRemark =
  /^(\((no output|\w+ completed with no output)\)|\[Showing (last|lines) .*\]|<\/persisted-output>|Shell cwd was reset .*)$/;

const exitCode = /^(?:Exit code|Command exited with code) (\d+)$/;

/** Why a call has failed, or the last word of a command. */
export function gistOf(call: ToolCall): string | undefined {
  const { toolName, result, isError } = call;
  if (
    !result ||
    result === REFUSED_BY_PERSON ||
    result === HELD_FOR_INSTRUCTIONS ||
    wasStopped(call) ||
    !(isError || isShell(toolName))
  )
    return undefined;
  const timeLimit = isError && /^Command timed out after ([\d.]+) seconds$/m.exec(result)?.[1];
  if (timeLimit) return `${timeLimit} 秒后仍未结束，已被终止`;
  // The rest of that answer tells the model which tools to use.
  if (!isError && result.startsWith(STARTED_IN_BACKGROUND)) return "已在后台启动";
  const end = result.slice(-1_000);
  const lines = plainOutput(isError ? `${result.slice(0, 4_000)}\n${end}` : end)
    .split("\n")
    .filter((line) => /[\p{L}\p{N}]/u.test(line) && !runtimeRemark.test(line));
  const said = lines.filter((line) => !exitCode.test(line));
  // A command first says what it is going to do.
  const gist = isError ? (said.find(isErrorLine) ?? said.at(isShell(toolName) ? -1 : 0) ?? lines[0]) : lines.at(-1);
  return gist?.trim().slice(0, 200).replace(exitCode, "退出码 $1");
}

import { existsSync } from "node:fs";
import { join } from "node:path";
import type { SDKAssistantMessage, SDKResultError, SDKResultMessage } from "@anthropic-ai/claude-agent-sdk/core";
import type { AgentQueryRequest, TypedAgentError } from "@riziro/agent-core/contract";
import { describeFailure, extractErrorDetails, failureOf, wordsForLibrary } from "@riziro/agent-core/errors";
import { ServiceRefusal, type AgentErrorCode } from "@riziro/shared/failures";
import { setAside } from "@riziro/storage/files";
import { ProjectMovedError } from "@riziro/storage/workspaces";
import type { KeyRelay, RequestFailure } from "./key-relay";

/** Where the library's own sentence would send the person to a terminal or to its maker. */
const OWN_WORDS: readonly (readonly [sentence: RegExp, code: AgentErrorCode, words: string])[] = [
  [/Connection to the API was lost/, "network_error", "回复在传输途中断开了，请检查网络后重试"],
  [/Stream idle timeout/i, "network_error", "模型的回复中途停住了，请检查网络后重试"],
  [/without receiving any events/, "network_error", "模型服务没有按 Anthropic 协议回答，请检查渠道的 Base URL"],
  [/issue with the selected model/, "invalid_model", "模型服务找不到所选的模型，请检查渠道的 Base URL 和模型名称"],
  [/can't help with this/, "invalid_request", "模型拒绝回答这个请求，请换一种说法，或在新会话中继续"],
];

export const sentenceOf = ({ message }: SDKAssistantMessage): string => extractErrorDetails({ message }).originalError;

export function describeFailedRequest(message: SDKAssistantMessage, relay: KeyRelay): TypedAgentError {
  const sentence = sentenceOf(message);
  const failure = relay.failureBehind(sentence);
  if (failure) return describeFailure(toldOf(failure));
  const [, code, ownWords] = OWN_WORDS.find(([pattern]) => pattern.test(sentence)) ?? [];
  return code && ownWords ? failureOf(code, ownWords, sentence) : describeFailure(sentence, message.error);
}

/** In a text that everybody understands who looks for a failure. */
export const toldOf = (failure: RequestFailure): string =>
  failure instanceof ServiceRefusal ? failure.message : wordsForLibrary(failure);

export const emptyOutput = (): TypedAgentError =>
  failureOf("empty_output", "模型没有给出任何回复，请重试，或换一个模型");

/** Throws when a result only says that the program could not begin, for a reason that has a remedy. */
export function assertHasBegun(result: SDKResultMessage, { resume, stateDirectories }: AgentQueryRequest): void {
  if (result.subtype === "success") return;
  if (isLostSession(result)) {
    const error = new Error(`No conversation found with session ID: ${resume?.runtimeSessionId}`);
    throw Object.assign(error, { code: "session_not_found" });
  }
  if (result.invalid_config_file?.is_global) {
    // The file holds nothing of the person's, and the program would refuse every turn from now on.
    setAside(join(stateDirectories.runtime, ".claude.json"));
    throw new Error("Claude 运行时的状态文件损坏了，现已重置，请重新发送");
  }
}

function isLostSession(result: SDKResultError): boolean {
  return (
    result.startup_failure_reason === "resume_target_not_found" ||
    result.errors.some((error) => /No conversation found with session ID|requires a valid session ID/i.test(error))
  );
}

/** For a program that never started, or ended without a result. */
export function explainStartFailure(error: unknown, cwd: string, errorOutput = ""): unknown {
  if (!(error instanceof Error)) return error;
  if (!existsSync(cwd)) return new ProjectMovedError(cwd);
  if (/Cannot find (?:package|module)|(?:binary|executable) .*not found/i.test(error.message)) {
    return new Error("Claude 运行时没有安装完整，请重新安装 Riziro，或改用 Pi 运行时（agent runtime not installed）", {
      cause: error,
    });
  }
  if (errorOutput) console.warn(`[Claude 适配器] 执行进程的错误输出: ${errorOutput}`);
  return error;
}

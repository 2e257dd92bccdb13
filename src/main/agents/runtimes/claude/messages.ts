/** From the library's stream to the vocabulary that log and timeline share with the other runtimes. */
import type * as Claude from "@anthropic-ai/claude-agent-sdk/core";
import type { AgentQueryRequest, TypedAgentError } from "@riziro/agent-core/contract";
import { describeFailure } from "@riziro/agent-core/errors";
import { outputFailure } from "@riziro/agent-core/output-format";
import type { FailedEnd } from "@riziro/agent-core/run-limits";
import type { SDKAssistantMessage, SDKContentBlock, SDKMessage } from "@riziro/shared/agent-messages";
import { describeFailedRequest, emptyOutput, sentenceOf, toldOf } from "./failures";
import { createGrowingBlock } from "./growing-block";
import type { KeyRelay } from "./key-relay";
import { createLateUsage } from "./late-usage";
import { createRetryReport } from "./retries";
import { hostToolName } from "./tools";

/** The library says much more, mostly about itself. */
const SHOWN_SUBTYPES = new Set([
  "compact_boundary",
  "permission_denied",
  "task_started",
  "task_progress",
  "task_notification",
]);
const CUT_SHORT = new Set([
  "aborted_streaming",
  "aborted_tools",
  "tool_deferred",
  "hook_stopped",
  "stop_hook_prevented",
]);

interface MessageReaderPorts {
  relay: KeyRelay;
  emit(message: SDKMessage): void;
  /** Of the library's program. */
  lastWords(): string;
  /** The one that has ended the query, when a hook has. */
  limit(): FailedEnd | undefined;
  /** What an edit of ours has changed, by its call. The library tells it only of its own. */
  changes: ReadonlyMap<string, object>;
}

export function createMessageReader(
  request: AgentQueryRequest,
  { relay, emit, lastWords, limit, changes }: MessageReaderPorts,
) {
  const ofModel = { _channelModelId: request.model };
  const growing = createGrowingBlock(request, (message) => emit({ ...message, ...ofModel }));
  const retries = createRetryReport(request, relay, lastWords);
  const lateUsage = createLateUsage();
  const isCompaction = request.prompt.trim() === "/compact";
  /** Sub-agents at work in the background, by their calls, with what the library has answered these at once. */
  const background = new Map<string, SDKMessage | undefined>();
  let failure: TypedAgentError | undefined;
  let isAtOutputLimit = false;
  let hasReplied = false;

  /** The library tells what went wrong in the form of a reply. */
  function readRemark(remark: Claude.SDKAssistantMessage): void {
    growing.close();
    if (remark.error === "max_output_tokens") isAtOutputLimit = true;
    else if (/(?:No|Not enough) messages to compact/i.test(sentenceOf(remark))) {
      const { uuid, session_id } = remark;
      emit({ type: "system", subtype: "compact_noop", uuid, session_id, message: "当前上下文较小，暂时无需压缩。" });
    } else failure = describeFailedRequest(remark, relay);
  }

  function readAssistant(message: Claude.SDKAssistantMessage): void {
    const { uuid, session_id, parent_tool_use_id } = message;
    if (!parent_tool_use_id && (message.error || isCompaction)) return readRemark(message);
    const content = (message.message.content as SDKContentBlock[]).map((block) =>
      block.type === "tool_use" ? { ...block, name: hostToolName(block.name, request) } : block,
    );
    if (!message.aborted) retries.end();
    hasReplied = true;
    emit({
      type: "assistant",
      uuid: parent_tool_use_id ? uuid : growing.finish(),
      session_id,
      parent_tool_use_id,
      message: { ...(message.message as SDKAssistantMessage["message"]), content },
      // To go on from this message, the library wants its own name for it.
      _runtimeUuid: uuid,
      ...ofModel,
    });
  }

  /** What a sub-agent reports is the result of its call, also when that was answered long before. */
  function readReport({ tool_use_id = "", status, summary }: Claude.SDKTaskNotificationMessage): void {
    const answer = background.get(tool_use_id);
    background.delete(tool_use_id);
    if (answer?.type !== "user") return;
    const report = { type: "tool_result" as const, tool_use_id, content: summary, is_error: status !== "completed" };
    emit({ ...answer, message: { ...answer.message, content: [report] }, tool_use_result: undefined });
  }

  function readSystem(message: Extract<Claude.SDKMessage, { type: "system" }>): void {
    const common = { type: "system", uuid: message.uuid, session_id: message.session_id } as const;
    if (message.subtype === "task_started" && message.is_backgrounded && message.tool_use_id)
      background.set(message.tool_use_id, undefined);
    if (message.subtype === "task_notification") readReport(message);
    // What was counted before a compaction says nothing of what follows it.
    if (message.subtype === "compact_boundary") lateUsage.take();
    if (message.subtype === "api_retry") retries.begin(message);
    else if (message.subtype === "init") emit({ ...common, subtype: "init", model: message.model });
    else if (message.subtype !== "status") {
      if (SHOWN_SUBTYPES.has(message.subtype)) emit(message as SDKMessage);
    } else if (message.status === "compacting") emit({ ...common, subtype: "compacting" });
    else if (message.compact_result === "failed") {
      const known = relay.failureBehind(message.compact_error);
      const compact_error = known ? describeFailure(toldOf(known)).message : message.compact_error;
      emit({ ...common, subtype: "status", compact_result: "failed", compact_error });
    }
  }

  /** A provider's failure comes as a "success" that is an error, and an interruption as an error that is none. */
  const hasFailed = (result: Claude.SDKResultMessage) =>
    (result.is_error || result.subtype !== "success") && !CUT_SHORT.has(result.terminal_reason ?? "");

  return {
    read(message: Exclude<Claude.SDKMessage, Claude.SDKResultMessage>): void {
      switch (message.type) {
        case "stream_event":
          if (message.parent_tool_use_id) return;
          lateUsage.read(message);
          return growing.read(message);
        case "assistant":
          return readAssistant(message);
        case "system":
          return readSystem(message);
        case "user": {
          // What the person wrote is the run's to store, and the library's notes to the model are nobody's.
          const { content } = message.message;
          const blocks = Array.isArray(content) ? content : [];
          const [callId] = blocks.flatMap((block) => (block.type === "tool_result" ? block.tool_use_id : []));
          const change = callId && changes.get(callId);
          const told = { ...message, ...(change && { tool_use_result: change }) } as SDKMessage;
          if (!callId && !message.parent_tool_use_id) return;
          const answer = message.parent_tool_use_id ? told : { ...told, ...ofModel, ...lateUsage.take() };
          if (callId && background.has(callId)) background.set(callId, answer);
          else emit(answer);
          return;
        }
        case "tool_progress":
        case "tool_use_summary":
          return emit(message);
      }
    },

    hasFailed,

    finish(result: Claude.SDKResultMessage): void {
      const { uuid, session_id, modelUsage, terminal_reason } = result;
      const common = {
        type: "result",
        uuid,
        session_id,
        modelUsage,
        terminal_reason,
        ...ofModel,
        ...lateUsage.take(),
      } as const;
      growing.close();
      if (!hasReplied && !isCompaction && terminal_reason === "completed") failure ??= emptyOutput();
      const reached = terminal_reason === "hook_stopped" && limit();
      if (reached) {
        retries.end();
        return emit({ ...common, ...reached });
      }
      if (isAtOutputLimit || !(failure || hasFailed(result))) {
        retries.end();
        const cut = isAtOutputLimit && { subtype: "max_tokens", terminal_reason: "max_tokens" };
        const isAnswer = result.subtype === "success" && !isCompaction;
        const misfit = isAnswer && outputFailure(result.result, request.outputFormat);
        return emit({ ...common, subtype: "success", is_error: false, ...(cut || misfit) });
      }
      const reported = result.subtype === "success" ? [result.result] : result.errors;
      const errors = failure ? [failure.originalError ?? failure.message] : reported;
      retries.end(errors.join("\n"));
      if (failure) emit({ ...errorMessageOf(failure), uuid: growing.finish(), session_id, ...ofModel });
      emit({
        ...common,
        subtype: result.subtype === "success" ? "error_during_execution" : result.subtype,
        is_error: true,
        errors,
      });
    },

    close: growing.close,
  };
}

function errorMessageOf({
  code,
  title,
  message,
  canRetry,
  actions,
  originalError,
}: TypedAgentError): SDKAssistantMessage {
  return {
    type: "assistant",
    parent_tool_use_id: null,
    message: { role: "assistant", content: [{ type: "text", text: `${title}: ${message}` }] },
    error: { message, errorType: code },
    _errorCode: code,
    _errorTitle: title,
    _errorDetails: originalError ? [originalError] : [],
    _errorCanRetry: canRetry,
    _errorActions: actions,
  };
}

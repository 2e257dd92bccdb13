/**
 * An agent's message without what would hold up a phone's line: the inputs and outputs of tools, pictures' data, details
 * of the bill. What is missing can be asked for, message by message.
 */
import type { SDKAssistantMessage, SDKContentBlock, SDKMessage, SDKUserMessage } from "@riziro/shared/agent-messages";
import { isRecord } from "@riziro/shared";
import { normalizeMessageProvenance } from "@riziro/shared/provenance";
import { picturesIn } from "./tool-pictures";

type Fields = Readonly<Record<string, unknown>>;

const ofAll = [
  "uuid",
  "session_id",
  "parent_tool_use_id",
  "_createdAt",
  "_partial",
  "_channelModelId",
  "isReplay",
  "isSynthetic",
  "_goalIteration",
];
const ofSystem = [
  "subtype",
  "model",
  "task_id",
  "description",
  "task_type",
  "tool_use_id",
  "status",
  "summary",
  "output_file",
  "last_tool_name",
  "tool_name",
  "message",
  "decision_reason",
  "estimated_tokens",
  "estimated_tokens_delta",
  "usage",
];
const ofOthers = ["tool_use_id", "task_id", "elapsed_time_seconds", "summary", "preceding_tool_use_ids"];
const TOKENS = ["input_tokens", "output_tokens", "cache_read_input_tokens", "cache_creation_input_tokens"];
const PATHS = ["file_path", "filePath", "path", "notebook_path"];

function pick(from: object, names: readonly string[]): Fields {
  const fields = from as Fields;
  return Object.fromEntries(names.flatMap((name) => (fields[name] === undefined ? [] : [[name, fields[name]]])));
}
const numbersIn = (from: unknown, names: readonly string[]): Fields =>
  isRecord(from)
    ? pick(
        from,
        names.filter((name) => typeof from[name] === "number"),
      )
    : {};

export function lightMessage(message: SDKMessage): Fields {
  const provenance = normalizeMessageProvenance(message._provenance);
  return {
    type: message.type,
    ...pick(message, ofAll),
    ...(provenance && { _provenance: provenance }),
    ...(message._riziroBlobs && { _isAbridged: true }),
    ...own(message),
  };
}

function own(message: SDKMessage): Fields {
  switch (message.type) {
    case "assistant":
      return assistantFields(message);
    case "user":
      return { message: { content: userContent(message) } };
    case "result": {
      const windows = Object.entries(message.modelUsage ?? {}).flatMap(([model, usage]) =>
        typeof usage?.contextWindow === "number" ? [[model, { contextWindow: usage.contextWindow }] as const] : [],
      );
      return {
        ...pick(message, ["subtype", "total_cost_usd", "terminal_reason", "_durationMs"]),
        ...(message.usage && { usage: numbersIn(message.usage, TOKENS) }),
        ...(windows.length > 0 && { modelUsage: Object.fromEntries(windows) }),
      };
    }
    case "system":
      if (message.subtype !== "task_trigger") return pick(message, ofSystem);
      return { subtype: message.subtype, ...(typeof message.message === "string" && { message: message.message }) };
    default:
      return pick(message, ofOthers);
  }
}

function assistantFields({ message, error, _partial }: SDKAssistantMessage): Fields {
  const { role = "assistant", content, model, stop_reason, usage } = message;
  const blocks = Array.isArray(content) ? content : [];
  const thinking = blocks.flatMap((block) => (block.type === "thinking" ? [block.thinking] : [])).join("");
  return {
    message: {
      role,
      content: [
        ...(thinking ? [{ type: "thinking", thinking, isPartial: _partial === true }] : []),
        ...blocks.flatMap((block) => (block.type === "text" ? [{ type: "text", text: block.text }] : [])),
        ...blocks.flatMap(lightCall),
      ],
      ...(typeof model === "string" && { model }),
      ...(stop_reason !== undefined && { stop_reason }),
      ...(usage && { usage: numbersIn(usage, TOKENS) }),
    },
    ...(isRecord(error) && { error }),
  };
}

/** Of what a tool is to do, a phone only hears which file it is about. */
function lightCall(block: SDKContentBlock): Fields[] {
  if (block.type !== "tool_use") return [];
  const { id, name, input } = block;
  const path = isRecord(input) ? PATHS.map((field) => input[field]).find((value) => value !== undefined) : undefined;
  return [{ type: "tool_use", id, name, input: typeof path === "string" ? { file_path: path } : {} }];
}

function userContent({ message: { content }, tool_use_result, toolUseResult }: SDKUserMessage): Fields[] {
  if (typeof content === "string") return [{ type: "text", text: content }];
  const images = picturesIn(tool_use_result ?? toolUseResult);
  const results = content.flatMap((block) => (block.type === "tool_result" ? [block] : []));
  return [
    ...content.flatMap((block) => (block.type === "text" ? [{ type: "text", text: block.text }] : [])),
    ...results.map(({ tool_use_id, is_error }) => ({
      type: "tool_result",
      tool_use_id,
      ...(is_error === true && { is_error }),
      ...(images.length > 0 && { images }),
    })),
  ];
}

import { isRecord } from "@riziro/shared";
import {
  collectBlobRefs,
  type BlobRef,
  type SDKAssistantMessage,
  type SDKContentBlock,
  type SDKMessage,
  type SDKUserMessage,
} from "@riziro/shared/agent-messages";
import type { ShownAttachment } from "../../../attachments";
import { legibleName } from "../../../lib/paths";
import { recordsField, textField, type ToolCall } from "../../tools/tool-call";

type ToolUse = Extract<SDKContentBlock, { type: "tool_use" }>;

interface ToolOutcome {
  block: Extract<SDKContentBlock, { type: "tool_result" }>;
  message: SDKUserMessage;
}

/** By the id of their call. */
export function toolOutcomesIn(messages: readonly SDKMessage[]): Map<string, ToolOutcome> {
  const outcomes = new Map<string, ToolOutcome>();
  for (const message of messages) {
    if (message.type !== "user" || !Array.isArray(message.message.content)) continue;
    for (const block of message.message.content) {
      if (block.type === "tool_result") outcomes.set(block.tool_use_id, { block, message });
    }
  }
  return outcomes;
}

/** The calls that stand still until the person has answered, by their id. */
export type WaitingCalls = ReadonlyMap<string, "asking" | "behind">;

/** An agent's calls begin in their order, so those after one that asks have not begun either. */
export function waitingCallsIn(messages: readonly SDKAssistantMessage[], askingIds: readonly string[]): WaitingCalls {
  const waiting = new Map<string, "asking" | "behind">(askingIds.map((id) => [id, "asking"]));
  const heldAgents = new Set<string>();
  for (const { message, parent_tool_use_id: parent } of messages) {
    for (const block of Array.isArray(message.content) ? message.content : []) {
      if (block.type !== "tool_use") continue;
      if (askingIds.includes(block.id)) heldAgents.add(parent ?? "");
      else if (heldAgents.has(parent ?? "")) waiting.set(block.id, "behind");
    }
  }
  return waiting;
}

/** A plan shows like the runtimes' own lists of steps. */
const stepTools = new Map([
  ["mcp__task-graph__riziro_task_create", "TaskCreate"],
  ["mcp__task-graph__riziro_task_update", "TaskUpdate"],
]);

const calls = new WeakMap<ToolUse, { resultBlock: unknown; call: ToolCall }>();

/**
 * A call stays the same object until it or its result changes, so that its row is not drawn with every word of the
 * turn.
 */
export function toolCallOf(use: ToolUse, outcome: ToolOutcome | undefined): ToolCall {
  const known = calls.get(use);
  if (known && known.resultBlock === outcome?.block) return known.call;
  const toolName = stepTools.get(use.name) ?? (use.name || "tool");
  const begun = { id: use.id, toolName, input: use.input, isDone: false, isError: false };
  const call = outcome ? { ...begun, ...resultOf(outcome) } : begun;
  calls.set(use, { resultBlock: outcome?.block, call });
  return call;
}

/** The bytes of a picture in a result, or the copy that a runtime keeps beside it. */
export const isPictureRef = ({ path }: BlobRef) =>
  /^message\.content\[\d+\]\.content\[\d+\](\.source)?\.data$|\.file\.base64$/.test(path);

/**
 * A cut result is fetched when its call is opened: of a large picture the beginning alone would be drawn as a strip,
 * and only the whole word on a chart names its revision.
 */
export const isCutResult = (message: SDKMessage, toolName?: string) =>
  message._isAbridged ||
  collectBlobRefs(message).some((ref) => isPictureRef(ref) || toolName === "present_visualization");

function resultOf({ block, message }: ToolOutcome): Partial<ToolCall> {
  const details = message.tool_use_result ?? message.toolUseResult;
  const parts = recordsField(block, "content");
  const text =
    typeof block.content === "string"
      ? block.content
      : parts.flatMap((part) => textField(part, "text") || []).join("\n");
  const images = [...recordsField(block, "images"), ...imageCandidates(details)].flatMap(toolImageOf);
  return {
    isDone: true,
    isError: block.is_error === true,
    result: text.replace(/^<tool_use_error>([^]*)<\/tool_use_error>$/, "$1"),
    details,
    images: [...new Map(images.map((image) => [image.localPath, image])).values()],
    inlineImages: images.length > 0 || isCutResult(message) ? [] : parts.flatMap(inlineImageOf),
  };
}

function imageCandidates(value: unknown, depth = 0): unknown[] {
  if (!isRecord(value) || depth > 4) return [];
  const deeper = [value.output, value.details, value.structuredContent];
  return [
    value.image,
    ...recordsField(value, "imageAttachments"),
    ...deeper.flatMap((each) => imageCandidates(each, depth + 1)),
  ];
}

export function toolImageOf(candidate: unknown): ShownAttachment[] {
  const localPath = textField(candidate, "localPath", "path");
  const mediaType = textField(candidate, "mediaType");
  if (!localPath || !/^image\/[\w+.-]+$/.test(mediaType)) return [];
  return [{ localPath, mediaType, filename: textField(candidate, "filename") || legibleName(localPath) }];
}

function inlineImageOf(part: Record<string, unknown>): string[] {
  const source = part.source ?? part;
  const [mediaType, data] = [textField(source, "media_type", "mimeType"), textField(source, "data")];
  return part.type === "image" && data && /^image\/[\w+.-]+$/.test(mediaType)
    ? [`data:${mediaType};base64,${data}`]
    : [];
}

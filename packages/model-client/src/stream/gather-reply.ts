/*
 * Folds the events of one reply into a finished step. Events go to `add` in the order of the
 * stream, and `finish` is called when it is over. Calls are kept under their id with their input
 * as text, because a piece of it is no JSON yet; it is parsed in `finish`. Thoughts go into one
 * open block until a stop closes it or a start opens the next.
 */
import { WRONG_PROTOCOL } from "../service-line/foreign-text";
import { parseObject } from "../service-line/parse-object";
import {
  ReplyFailure,
  type ModelToolCall,
  type EndReason,
  type ReplyEvent,
  type ReplyStep,
  type ThinkingBlock,
} from "./reply";

/** Puts a reply together from its events. */
interface ReplyGatherer {
  /** False for an event that only repeats what is known. */
  add(event: ReplyEvent): boolean;
  readonly isClosed: boolean;
  /** Throws when the stream broke off, or was none. */
  finish(): ReplyStep;
}

interface GatheredCall extends Omit<ModelToolCall, "arguments"> {
  argumentsText: string;
}

export function createReplyGatherer(): ReplyGatherer {
  let content = "";
  let reasoning = "";
  let reasoningField: string | undefined;
  const thinkingBlocks: ThinkingBlock[] = [];
  let openBlock: ThinkingBlock | undefined;
  const calls = new Map<string, GatheredCall>();
  const idsByIndex = new Map<number, string>();
  // Receives arguments that name neither a call nor a known index.
  let lastCallId: string | undefined;
  let endReason: EndReason | undefined;
  let hasEvents = false;
  let isClosed = false;

  function openThinking(): ThinkingBlock {
    openBlock = { thinking: "" };
    thinkingBlocks.push(openBlock);
    return openBlock;
  }

  function startCall({ id, name, index, metadata }: Extract<ReplyEvent, { type: "tool-start" }>): boolean {
    const known = calls.get(id);
    lastCallId = id;
    if (index !== undefined) idsByIndex.set(index, id);
    // A second start with the same id keeps the arguments gathered so far and merges the metadata.
    // Setting a known key does not move it in the map, so the calls stay in the order in which
    // they first began.
    calls.set(id, {
      id,
      name,
      argumentsText: known?.argumentsText ?? "",
      metadata: { ...known?.metadata, ...metadata },
    });
    // True for a new call or a changed name; a start that merely repeats both is no news.
    return known?.name !== name;
  }

  function addArguments(event: Extract<ReplyEvent, { type: "tool-arguments" }>): void {
    // An id goes before an index, and an index before the last call. With index 1 known as "b", a
    // piece for index 1 goes to "b" even if "c" began later. A missing index becomes -1, which
    // normally finds nothing.
    const { id = idsByIndex.get(event.index ?? -1) ?? lastCallId, delta = "", whole } = event;
    if (id === undefined) return;
    const call = calls.get(id);
    if (!call) throw new ReplyFailure(`收到未知工具调用参数: ${id}`);
    // With `??` even an empty `whole` replaces what was there.
    call.argumentsText = whole ?? call.argumentsText + delta;
  }

  return {
    get isClosed() {
      return isClosed;
    },
    add(event) {
      // Other protocols end their streams in the same way, so an end alone proves nothing.
      hasEvents ||= event.type !== "closed";
      switch (event.type) {
        case "text":
          content += event.delta;
          break;
        case "reasoning":
          reasoning += event.delta;
          reasoningField = event.field;
          (openBlock ?? openThinking()).thinking += event.delta;
          break;
        case "reasoning-signature": {
          // A signature can arrive in pieces, or with no block open; then it gets a block whose
          // thinking is empty.
          const block = openBlock ?? openThinking();
          block.signature = (block.signature ?? "") + event.signature;
          break;
        }
        case "reasoning-start":
          openThinking();
          break;
        case "reasoning-stop":
          openBlock = undefined;
          break;
        case "tool-start":
          return startCall(event);
        case "tool-arguments":
          addArguments(event);
          break;
        case "end":
          endReason = event.reason;
          break;
        case "closed":
          isClosed = true;
          break;
      }
      return true;
    },
    finish() {
      if (!hasEvents) throw new ReplyFailure(WRONG_PROTOCOL);
      if (!endReason && !isClosed) throw new ReplyFailure("连接在回复写完之前关闭了，内容可能不完整");
      // A stream that was closed without giving a reason counts as complete, and its calls are
      // kept.
      const ending = { content, reasoning, reasoningField, thinkingBlocks, endReason: endReason ?? "complete" };
      // What was cut off may have been in the middle of a call.
      if (ending.endReason !== "complete") return { ...ending, toolCalls: [] };
      const toolCalls = [...calls.values()].map(({ argumentsText, ...call }) => ({
        ...call,
        arguments: parseArguments(call.name, argumentsText),
      }));
      return { ...ending, toolCalls };
    },
  };
}

/** Many a model breaks the lines of a text where it should only name their ends. */
const withWrittenLineEnds = (json: string): string =>
  json.replace(/"[^"\\]*(?:\\[^][^"\\]*)*"/g, (text) =>
    text.replace(/[\n\r\t]/g, (sign) => JSON.stringify(sign).slice(1, -1)),
  );

/**
 * Tries the text as it is, then with the line breaks inside its strings escaped, then as JSON
 * within a JSON string: `"{\"a\":1}"` is parsed twice and gives `{a: 1}`. No text at all means a
 * call without arguments.
 */
function parseArguments(toolName: string, text: string): Record<string, unknown> {
  if (!text) return {};
  const inner = parseObject(text) ?? parseObject(withWrittenLineEnds(text));
  if (inner) return inner as Record<string, unknown>;
  try {
    const value: unknown = JSON.parse(text);
    // Some wrap the whole once more.
    return (typeof value === "string" ? JSON.parse(value) : value) as Record<string, unknown>;
  } catch (error) {
    throw new ReplyFailure(`工具 ${toolName} 参数不是完整 JSON: ${(error as Error).message}`);
  }
}

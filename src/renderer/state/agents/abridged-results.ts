/** Of old tool results the page holds only both ends. The log has them whole, for who opens one. */
import type { SDKMessage } from "@riziro/shared/messages";
import { desktopAPI } from "../../lib/desktop-api";

/** So many messages at the end of a list stay as they are. */
const newestKept = 200;
const longestKept = 2_000;
const keptAtEachEnd = 200;
const linesAtATime = 200;

/** Messages that have been looked at already, or that the person has asked for the whole of. */
const settled = new WeakSet<SDKMessage>();

export function keepWhole(message: SDKMessage): SDKMessage {
  settled.add(message);
  return message;
}

/** Answers the same list when nothing in it had to be cut. */
export function withOldResultsAbridged(messages: readonly SDKMessage[]): readonly SDKMessage[] {
  let result: SDKMessage[] | undefined;
  for (let index = 0; index < messages.length - newestKept; index++) {
    const message = messages[index]!;
    if (settled.has(message)) continue;
    if (holdsLongResult(message)) (result ??= [...messages])[index] = keepWhole(abridged(message));
    else settled.add(message);
  }
  return result ?? messages;
}

function holdsLongResult(message: SDKMessage): boolean {
  if (message.type !== "user" || !message.uuid || !Array.isArray(message.message.content)) return false;
  return message.message.content.some(
    (block) => block.type === "tool_result" && JSON.stringify(block).length > longestKept,
  );
}

/** By way of JSON, because a slice of a text would keep all of that text alive. */
function abridged(message: SDKMessage): SDKMessage {
  const cut = (_: string, value: unknown) =>
    typeof value === "string" && value.length > longestKept / 2
      ? `${value.slice(0, keptAtEachEnd)}\n…\n${value.slice(-keptAtEachEnd)}`
      : value;
  return JSON.parse(JSON.stringify({ ...message, _isAbridged: true }, cut)) as SDKMessage;
}

export async function storedFormOf(sessionId: string, { uuid }: SDKMessage): Promise<SDKMessage> {
  for (let before: number | undefined; before !== 0;) {
    const page = await desktopAPI.getAgentSessionSDKMessages(sessionId, { tail: linesAtATime, before });
    const found = page.messages.find((message) => message.uuid === uuid);
    if (found) return found;
    before = page.startIndex;
  }
  throw new Error("会话记录里没有这条消息");
}

import {
  fromText,
  synchronousPath,
  ticketHeader,
  toText,
  type SynchronousAnswer,
  type SynchronousMessage,
} from "@riziro/shared/wire";

/** What browsers let a page hand over at its very end, all requests together. */
const mostAtTheEnd = 60_000;

/**
 * Blocks the page until the host has done what the message asks, and answers whether it has. There is one exception:
 * while a page is being left, browsers refuse to wait. Then true only means that the message was small enough to be
 * handed over.
 */
export function createSynchronousCall(ticket: string, framesSent: () => number) {
  let handedOver = 0;
  let isLeft = false;
  window.addEventListener("pagehide", () => (isLeft = true), true);

  return (name: string, args: readonly unknown[]): unknown => {
    const message = toText([name, args, framesSent()] satisfies SynchronousMessage);
    const request = new XMLHttpRequest();
    request.open("POST", synchronousPath, false);
    request.setRequestHeader(ticketHeader, ticket);
    try {
      request.send(message);
      const answer = fromText(request.responseText) as SynchronousAnswer;
      if (answer[0] === "answer") return answer[1];
      console.error(`[窗口消息] ${name}: ${answer[1].message}`);
      return false;
    } catch (error) {
      if (isLeft || window.event?.type === "beforeunload") return handOver(message);
      console.error(`[窗口消息] ${name}`, error);
      return false;
    }
  };

  function handOver(message: string): boolean {
    const { length } = new TextEncoder().encode(message);
    if (handedOver + length > mostAtTheEnd) return false;
    handedOver += length;
    fetch(synchronousPath, { method: "POST", keepalive: true, headers: { [ticketHeader]: ticket }, body: message })
      .catch(() => {})
      .finally(() => (handedOver -= length));
    return true;
  }
}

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
      if (isLeaving()) return handOver(message);
      console.error(`[窗口消息] ${name}`, error);
      return false;
    }
  };

  function handOver(message: string): boolean {
    handedOver += new TextEncoder().encode(message).length;
    if (handedOver > mostAtTheEnd) return false;
    const headers = { [ticketHeader]: ticket };
    fetch(synchronousPath, { method: "POST", keepalive: true, headers, body: message }).catch(() => {});
    return true;
  }
}

function isLeaving(): boolean {
  // The events in whose course browsers refuse to wait; no other sign tells of them.

  const current = window.event?.type ?? "";
  return ["beforeunload", "pagehide", "visibilitychange", "unload"].includes(current);
}

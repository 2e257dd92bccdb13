import { fromCopy, synchronousPath, ticketHeader, toCopy, type SynchronousAnswer } from "@riziro/shared/wire";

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
    const { json, bytes } = toCopy([name, args, framesSent()]);
    if (bytes.length > 0) throw new TypeError("同步消息不能携带字节数据");
    const request = new XMLHttpRequest();
    request.open("POST", synchronousPath, false);
    request.setRequestHeader(ticketHeader, ticket);
    try {
      request.send(json);
      const answer = fromCopy({ json: request.responseText, bytes: [] }) as SynchronousAnswer;
      if (answer[0] === "answer") return answer[1];
      console.error(`[窗口消息] ${name}: ${answer[1].message}`);
      return false;
    } catch (error) {
      if (isLeaving()) return handOver(json);
      console.error(`[窗口消息] ${name}`, error);
      return false;
    }
  };

  function handOver(json: string): boolean {
    handedOver += new TextEncoder().encode(json).length;
    if (handedOver > mostAtTheEnd) return false;
    const headers = { [ticketHeader]: ticket };
    fetch(synchronousPath, { method: "POST", keepalive: true, headers, body: json }).catch(() => {});
    return true;
  }
}

function isLeaving(): boolean {
  // The events in whose course browsers refuse to wait; no other sign tells of them.

  const current = window.event?.type ?? "";
  return ["beforeunload", "pagehide", "visibilitychange", "unload"].includes(current);
}

/** One frame as it travels: its text, then its byte arrays. Windows that get the same push share it. */
export type Messages = readonly Uint8Array[];

/** A page that takes nothing for so long is told that it missed something, instead of filling the host's memory. */
const mostBytes = 64 * 1024 * 1024;
/** What a kept push costs beyond its bytes. */
const overhead = 200;

/**
 * Pushes to one window, kept until its page has them. So none is lost while a page loads or reconnects, and none
 * arrives twice.
 */
interface PushQueue {
  /** `isSent` when a page is connected and gets it now. False when the queue was full and everything before is lost. */
  add(push: Messages, isSent: boolean): boolean;
  /** The connected page has so many pushes since it loaded. */
  received(count: number): void;
  /** What a page that connects still lacks, in order. A page that has just loaded has received none. */
  resume(page: string, received: number): { isComplete: boolean; pushes: readonly Messages[] };
}

export function createPushQueue(): PushQueue {
  let waiting: Messages[] = [];
  let bytes = 0;
  let isComplete = true;
  /** The last page that connected, how many pushes it had, and how many of the waiting ones went out to it. */
  let page = "";
  let had = 0;
  let sent = 0;

  const sizeOf = (push: Messages) => push.reduce((sum, message) => sum + message.byteLength, overhead);

  function drop(count: number): void {
    const gone = waiting.slice(0, Math.max(count, 0));
    waiting = waiting.slice(gone.length);
    sent = Math.max(0, sent - gone.length);
    for (const push of gone) bytes -= sizeOf(push);
  }

  return {
    add(push, isSent) {
      // One push may be of any size; only a backlog is too much.
      const isFull = bytes > mostBytes;
      if (isFull) {
        drop(waiting.length);
        isComplete = false;
      }
      waiting.push(push);
      bytes += sizeOf(push);
      if (isSent && !isFull) sent = waiting.length;
      return !isFull;
    },

    received(count) {
      drop(Math.min(count - had, sent));
      had = count;
    },

    resume(next, received) {
      // Pushes to a page that is gone were for that page; what came later is for this one.
      drop(next === page ? Math.min(received - had, sent) : sent);
      page = next;
      had = received;
      sent = waiting.length;
      const result = { isComplete, pushes: [...waiting] };
      isComplete = true;
      return result;
    },
  };
}

import type { Readable, Writable } from "node:stream";
import type { DevToolsEvent, DevToolsSession } from "../../devtools";
import type { Release } from "../../runtime";

export interface DevToolsPipe extends DevToolsSession {
  session(sessionId: string): DevToolsSession;
  onEvent(listener: (event: DevToolsEvent) => void): Release;
}

interface Waiting {
  sessionId: string | undefined;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

interface Message {
  id?: number;
  result?: unknown;
  error?: { message: string };
  method?: string;
  params?: unknown;
  sessionId?: string;
}

/** Speaks with a browser that was started with `--remote-debugging-pipe`. */
export function createDevToolsPipe(toBrowser: Writable, fromBrowser: Readable): DevToolsPipe {
  const waiting = new Map<number, Waiting>();
  const listeners = new Set<(event: DevToolsEvent) => void>();
  let lastId = 0;
  let isEnded = false;

  function send(name: string, parameters: unknown, sessionId?: string): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (isEnded) return reject(new Error(`${name}: the browser is gone`));
      const id = ++lastId;
      waiting.set(id, { sessionId, resolve, reject: (error) => reject(new Error(`${name}: ${error.message}`)) });
      toBrowser.write(JSON.stringify({ id, method: name, params: parameters, sessionId }) + "\0");
    });
  }

  function receive(message: Message): void {
    if (message.id !== undefined) {
      const answer = waiting.get(message.id);
      waiting.delete(message.id);
      if (message.error) answer?.reject(new Error(message.error.message));
      else answer?.resolve(message.result);
      return;
    }
    if (message.method === "Target.detachedFromTarget") forget((message.params as { sessionId: string }).sessionId);
    const event = { name: message.method, payload: message.params, sessionId: message.sessionId } as DevToolsEvent;
    for (const listener of [...listeners]) listener(event);
  }

  /** The browser itself says nothing more of what a page was asked before it closed. */
  function forget(sessionId: string): void {
    for (const [id, question] of waiting) {
      if (question.sessionId !== sessionId) continue;
      waiting.delete(id);
      question.reject(new Error("the page is gone"));
    }
  }

  function end(): void {
    isEnded = true;
    for (const { reject } of waiting.values()) reject(new Error("the browser is gone"));
    waiting.clear();
  }

  const split = createMessageSplitter();
  fromBrowser.on("data", (chunk: Buffer) => {
    for (const text of split(chunk)) {
      // A listener that throws is a fault of ours and ends the host, but never swallows the messages after it.
      queueMicrotask(() => receive(JSON.parse(text) as Message));
    }
  });
  fromBrowser.on("close", end);
  // A browser that died shows as a closed pipe; the write that failed with it says nothing more.
  for (const stream of [toBrowser, fromBrowser]) stream.on("error", end);

  const sessionOf = (sessionId?: string): DevToolsSession => ({
    send: (name, ...parameters) => send(name, parameters[0], sessionId) as never,
    tell: (name, ...parameters) => void send(name, parameters[0], sessionId).catch(() => {}),
  });
  return {
    ...sessionOf(),
    session: sessionOf,
    onEvent(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

/** What a page writes or sends can be in a message, and no text holds the longest of them. */
const LONGEST_MESSAGE = 128 * 1024 * 1024;
const BEGINNING = 100;

/**
 * Messages end with a zero byte; a chunk may hold many of them or a part of one. Of one that is too long only the
 * beginning is kept, which tells whom it would have answered.
 */
export function createMessageSplitter(longest = LONGEST_MESSAGE): (chunk: Buffer) => string[] {
  let begun: Buffer[] = [];
  let length = 0;

  function take(part: Buffer): void {
    length += part.length;
    begun.push(part);
    if (length > longest) begun = [Buffer.concat(begun, Math.min(length, BEGINNING))];
  }

  function end(): string | undefined {
    const text = Buffer.concat(begun).toString("utf8");
    const isWhole = length <= longest;
    [begun, length] = [[], 0];
    return isWhole ? text : insteadOf(text);
  }

  return (chunk) => {
    const messages: string[] = [];
    let start = 0;
    for (let zero = chunk.indexOf(0); zero >= 0; zero = chunk.indexOf(0, start)) {
      take(chunk.subarray(start, zero));
      const message = end();
      if (message !== undefined) messages.push(message);
      start = zero + 1;
    }
    if (start < chunk.length) take(chunk.subarray(start));
    return messages;
  };
}

/** Whoever has asked hears that there is no answer. An event is nobody's any more. */
function insteadOf(beginning: string): string | undefined {
  console.warn("[浏览器] 一条过长的消息没有读取:", beginning.slice(0, 60));
  const id = /^\{"id":(\d+)/.exec(beginning)?.[1];
  return id && JSON.stringify({ id: Number(id), error: { message: "the answer is too long" } });
}

import { messageRow, type MessageKind, type PushName, type Sender } from "@riziro/shared/messages";
import type {
  DesktopWindow,
  HiddenPageRequest,
  PageCheck,
  PageMessages,
  PageRequest,
  PushCheck,
  Release,
} from "../runtime";

export type AnyPageRequest = PageRequest | HiddenPageRequest;

/** What a page may send. */
export type SentKind = Extract<MessageKind, "request" | "notice" | "sync">;

/**
 * Who handles which message, and who may send it. Transports only carry what goes in and out: the browser's pages
 * and the in-memory desktop share this one set of rules.
 */
export interface MessageRegistry extends Pick<
  PageMessages,
  "handle" | "handleSync" | "onNotice" | "handledNames" | "limit" | "tellOnly"
> {
  mayHear(windowId: string, name: string, payload: readonly unknown[]): boolean;
  /**
   * Runs the handler of a message that a page sent. The result is the handler's own, for a request perhaps a promise;
   * a refusal is thrown with a text for the page.
   */
  dispatch(kind: SentKind, request: AnyPageRequest, name: string, args: readonly unknown[]): unknown;
}

type Handler = (request: never, ...args: never) => unknown;

/** `tellOutdated` hears which requests would be answered in another way by now. */
export function createMessageRegistry(tellOutdated: (requests: readonly string[]) => void = () => {}): MessageRegistry {
  const handlers = new Map<string, { handler: Handler }>();
  const limits = new WeakMap<DesktopWindow, PageCheck>();
  let mayHear: PushCheck = () => true;

  function register(kind: SentKind, name: string, handler: Handler): Release {
    if (messageRow(name)?.kind !== kind) throw new Error(`"${name}" is no message of the kind ${kind}`);
    if (handlers.has(name)) throw new Error(`"${name}" already has a handler`);
    const registration = { handler };
    handlers.set(name, registration);
    return () => {
      if (handlers.get(name) === registration) handlers.delete(name);
    };
  }

  return {
    handle: (name, handler) => register("request", name, handler),
    handleSync: (name, handler) => register("sync", name, handler),
    onNotice: (name, listener) => register("notice", name, listener),
    handledNames: () => [...handlers.keys()],
    limit: (window, mayAsk) => void limits.set(window, mayAsk),
    tellOnly: (check) => void (mayHear = check),
    mayHear: (windowId, name, payload) => mayHear(windowId, name as PushName, payload),

    dispatch(kind, request, name, args) {
      const sender: Sender = "page" in request ? "agent-preview" : "app";
      const row = messageRow(name);
      const registration = handlers.get(name);
      if (row?.kind !== kind || !registration) throw new Error("此功能尚未提供");
      const isWithinLimits = "page" in request || (limits.get(request.window)?.(name, args) ?? true);
      if ((row.sender !== sender && row.sender !== "any-page") || !isWithinLimits)
        throw new Error(`此窗口无权使用“${name}”`);
      const answer = registration.handler(request as never, ...(args as never));
      if (row.outdates.length === 0) return answer;
      const done = (value: unknown) => {
        tellOutdated(row.outdates);
        return value;
      };
      return answer instanceof Promise ? answer.then(done) : done(answer);
    },
  };
}

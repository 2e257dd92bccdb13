/*
 * Carries messages between a played page and its host without a transport. What the page sends
 * goes through `send`, which refuses once the page is closed, copies the arguments and hands them
 * to `toHost`; the answers of `call` and `callSync` are copied on the way back. Pushes take the
 * other way: `deliver` records them for `received` and hands them to the listeners a little later.
 */
import type {
  AnswerOf,
  ArgumentsOf,
  NoticeName,
  PushName,
  RequestName,
  SynchronousName,
} from "@riziro/shared/messages";
import { errorFrom, failureRecord, fromCopy, toCopy } from "@riziro/shared/wire";
import type { SentKind } from "../messages";
import type { Release } from "../runtime";

/** The page's side of the messages, with the rules that a real page meets. */
export interface MemoryPage {
  call<Name extends RequestName>(name: Name, ...args: ArgumentsOf<Name>): Promise<AnswerOf<Name>>;
  callSync<Name extends SynchronousName>(name: Name, ...args: ArgumentsOf<Name>): AnswerOf<Name>;
  /** Unlike a real page, which never learns of it, this throws when the host refuses the notice. */
  notify<Name extends NoticeName>(name: Name, ...args: ArgumentsOf<Name>): void;
  /** Payloads of every push of this name so far, oldest first. */
  received<Name extends PushName>(name: Name): ArgumentsOf<Name>[];
  on<Name extends PushName>(name: Name, listener: (...payload: ArgumentsOf<Name>) => void): Release;
  /** For the window only: a push arrives. */
  deliver(name: string, payload: readonly unknown[]): void;
}

type ToHost = (kind: SentKind, name: string, args: readonly unknown[]) => unknown;

export function createMemoryPage(isClosed: () => boolean, toHost: ToHost): MemoryPage {
  const pushes: { name: string; payload: readonly unknown[] }[] = [];
  const listeners = new Set<{ name: string; listener: (...payload: never) => void }>();

  function send(kind: SentKind, name: string, args: readonly unknown[]): unknown {
    if (isClosed()) throw new Error("A closed window has no page");
    return toHost(kind, name, copied(args));
  }

  return {
    async call(name, ...args) {
      try {
        // The `await` belongs inside the `try`, so that a handler's rejected promise takes the
        // same way through `failureRecord` as a refusal that is thrown at once.
        return copied(await send("request", name, args)) as never;
      } catch (error) {
        throw errorFrom(failureRecord(error));
      }
    },
    callSync(name, ...args) {
      try {
        return copied(send("sync", name, args)) as never;
      } catch (error) {
        throw errorFrom(failureRecord(error));
      }
    },
    notify(name, ...args) {
      // The handler's result is dropped, and an error leaves as it is, without the conversion that
      // the two calls make.
      send("notice", name, args);
    },
    received: (name) => pushes.filter((push) => push.name === name).map((push) => push.payload) as never,
    on(name, listener) {
      // A fresh object for each registration: the same listener added twice runs twice, and each
      // release removes just its own entry.
      const entry = { name, listener };
      listeners.add(entry);
      return () => void listeners.delete(entry);
    },
    deliver(name, payload) {
      // Copied now and not in the microtask, so the record is taken at the moment of sending.
      const push = { name, payload: copied(payload) };
      pushes.push(push);
      // Listeners run after the current synchronous code, so one that is added right after
      // `deliver` still hears this push. The spread fixes the list for this round, even if a
      // listener adds or releases others.
      queueMicrotask(() => {
        for (const entry of [...listeners]) if (entry.name === name) entry.listener(...(push.payload as never));
      });
    },
  };
}

function copied<Value>(value: Value): Value {
  return fromCopy(toCopy(value)) as Value;
}

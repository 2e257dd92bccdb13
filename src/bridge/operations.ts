/*
 * Turns rows of the catalog into functions a page can call, picked by the sender the page stands
 * for. The row's kind decides the path: requests and notices go to the line, `sync` to
 * `callSynchronously`, pushes to a subscription. Requests bound to a Core pass through one scope
 * shared by the operations made here, which learns the target from `core-target:list` or from
 * `coreTargetChanged`. A window request is a push whose callback's result goes back as a notice.
 */
import type { CoreResourceScope, CoreTargetSnapshot } from "@riziro/shared/core-target";
import type { MessageRow, Operation, Sender } from "@riziro/shared/messages";
import { createCoreScope } from "./core-scope";
import type { HostLine } from "./line";
import type { Subscriptions } from "./subscriptions";

type Callback = (...payload: readonly unknown[]) => unknown;
type ToMessage = (parameters: readonly unknown[]) => readonly unknown[];
type Members = { [name: string]: unknown };

interface OperationPorts {
  line: Pick<HostLine, "call" | "notify">;
  subscribe: Subscriptions["subscribe"];
  callSynchronously(name: string, args: readonly unknown[]): unknown;
}

/** Makes the page's operations out of the rows of the message catalog. */
export function createOperations({ line, subscribe, callSynchronously }: OperationPorts) {
  const scope = createCoreScope(line.call);
  const readSettings = shareWhileRunning(() => line.call("settings:get", []));

  function requestOf(name: string, { core }: MessageRow, toMessage: ToMessage, scopePosition?: number): Callback {
    if (name === "settings:get") return readSettings;
    if (name === "core-target:list") return scope.askTarget;
    // Without `core` a request needs no target. With `scopeAt` it also goes straight to the line,
    // its arguments sent as `toMessage` builds them.
    if (!core || core.scopeAt !== undefined) {
      return async (...parameters) => line.call(name, toMessage(parameters));
    }
    // The page's own scope is cut out of the parameters and passed separately: with
    // `scopePosition` 1, `(input, scope)` gives `[input]` and `scope`. Without a position `slice`
    // keeps all parameters.
    return async (...parameters) =>
      scope.call(
        { name, core },
        toMessage(parameters.slice(0, scopePosition)),
        scopePosition === undefined ? undefined : (parameters[scopePosition] as CoreResourceScope | null | undefined),
      );
  }

  function operationOf(name: string, row: MessageRow, { scopePosition }: Operation): unknown {
    const argumentsOf = row.toArguments as ((...parameters: readonly unknown[]) => readonly unknown[]) | undefined;
    // A row without `toArguments` sends the parameters as they come.
    const toMessage: ToMessage = (parameters) => argumentsOf?.(...parameters) ?? parameters;
    switch (row.kind) {
      case "request":
        // By its message the page knows when the answer is outdated.
        return Object.assign(requestOf(name, row, toMessage, scopePosition), { message: name });
      case "notice":
        return (...parameters: readonly unknown[]) => line.notify(name, toMessage(parameters));
      case "sync":
        return (...parameters: readonly unknown[]) => callSynchronously(name, toMessage(parameters));
      case "push":
        return (callback: Callback) => subscribe(name, callback);
      case "window-request":
        // Each subscribed callback sends a reply of its own.
        return (callback: Callback) => subscribe(name, (request) => answerMove(callback, request));
    }
  }

  // Replies also when the callback throws or rejects, so that its failure does not leave the
  // request without a reply. `handoffId` ties the reply to its request.
  async function answerMove(callback: Callback, request: unknown): Promise<void> {
    let result: unknown;
    try {
      result = await callback(request);
    } catch (error) {
      result = { ok: false, error: String(error) };
    }
    line.notify("window:move-reply", [(request as { handoffId: string }).handoffId, result]);
  }

  return {
    /** For the bridge itself, which learns of a switch before any of the page's subscribers. */
    coreTargetChanged: (snapshot: CoreTargetSnapshot) => scope.targetChanged(snapshot),

    /** All operations of one kind of page, with nested groups where names have dots. */
    operationsOf(catalog: Readonly<Record<string, MessageRow>>, ...senders: readonly Sender[]): Members {
      const operations: Members = {};
      for (const [name, row] of Object.entries(catalog)) {
        if (!senders.includes(row.sender)) continue;
        for (const operation of row.operations) {
          const groups = operation.name.split(".");
          const member = groups.pop()!;
          // For `auth.listDevices` this finds `operations.auth`, made on first use, and the next
          // line sets `listDevices` in it. Later names that begin with `auth.` join the same
          // group.
          const group = groups.reduce((parent, key) => (parent[key] ??= {}) as Members, operations);
          group[member] = operationOf(name, row, operation);
        }
      }
      return operations;
    },
  };
}

/**
 * Callers that come while a read runs get the same promise, its failure included. `finally` clears
 * `running` before that promise settles, so whoever asks after it starts a new read and no old
 * result is kept.
 */
function shareWhileRunning(read: () => Promise<unknown>): () => Promise<unknown> {
  let running: Promise<unknown> | null = null;
  return () => (running ??= read().finally(() => (running = null)));
}

import type { PageMessages } from "@riziro/desktop";
import { isRecord } from "@riziro/shared";
import { coreFamilies, type CoreService } from "@riziro/shared/core";
import { coreScopeKey, type CoreResourceScope } from "@riziro/shared/core-target";
import { messageCatalog } from "@riziro/shared/messages";
import type { CoreSelection, CoreTargets } from "./selection";

/**
 * The messages on which all features register. A request that a Core may serve reaches its handler only while the Core
 * target that the page meant is selected and the desktop serves its data, and without the target among its arguments.
 */
export function withScopeChecks(messages: PageMessages, targets: CoreTargets): PageMessages {
  return {
    ...messages,
    handle(name, handler) {
      const { core } = messageCatalog[name];
      if (!core) return messages.handle(name, handler);
      return messages.handle(name, (request, ...args) =>
        handler(request, ...(admittedArguments(core, args, targets.selection()) as typeof args)),
      );
    },
  };
}

function admittedArguments(core: CoreService, args: readonly unknown[], selection: CoreSelection): unknown[] {
  const family = coreFamilies[core.family];
  const refuse = (reason: string) => new Error(`${family.refusalPrefix ?? ""}${reason}`);
  const { scope, rest } = takeScope(core, args);
  if (scope != null) {
    if (!isScope(scope)) throw refuse(family.malformed);
    if (scope.targetId !== selection.targetId || scope.generation !== selection.generation) throw refuse(family.stale);
  }
  if (selection.owner === "desktop") family.checkForDesktop?.(rest[0]);
  else if (family.outOfReach) throw refuse(family.outOfReach);
  return rest;
}

function takeScope({ scopeAt }: CoreService, args: readonly unknown[]): { scope?: unknown; rest: unknown[] } {
  if (scopeAt !== undefined) return { scope: args[scopeAt], rest: args.slice(0, scopeAt) };
  const rest = withoutTrailingAbsent(args);
  const last = rest.at(-1);
  if (!isRecord(last) || !Object.hasOwn(last, coreScopeKey)) return { rest };
  // A wrapped null is a malformed scope, not a missing one.
  return { scope: last[coreScopeKey] ?? {}, rest: withoutTrailingAbsent(rest.slice(0, -1)) };
}

function withoutTrailingAbsent(args: readonly unknown[]): unknown[] {
  return args.slice(0, args.findLastIndex((argument) => argument !== undefined) + 1);
}

function isScope(value: unknown): value is CoreResourceScope {
  if (!isRecord(value)) return false;
  const { targetId, generation } = value;
  return typeof targetId === "string" && Number.isSafeInteger(generation) && (generation as number) >= 0;
}

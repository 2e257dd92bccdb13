import type { PageMessages } from "@riziro/desktop";
import { coreScopeKey, type CoreResourceScope } from "@riziro/shared/core-target";
import { scopeRules, type ScopeRule } from "./scope-rules";
import type { CoreSelection, CoreTargets } from "./selection";

/**
 * The same messages for the features above. A request that a page made for a Core target reaches its handler only
 * while that target is selected and the desktop serves its data, and without the target among its arguments.
 */
export function withScopeChecks(messages: PageMessages, targets: CoreTargets): PageMessages {
  return {
    ...messages,
    handle(name, handler) {
      const rule = scopeRules.get(name);
      if (!rule) return messages.handle(name, handler);
      return messages.handle(name, (request, ...args) =>
        handler(request, ...(admittedArguments(rule, args, targets.selection()) as typeof args)),
      );
    },
  };
}

function admittedArguments(rule: ScopeRule, args: readonly unknown[], selection: CoreSelection): unknown[] {
  const { scope, rest } = takeScope(rule, args);
  if (scope != null) {
    if (!isScope(scope)) throw new Error(rule.malformed);
    if (scope.targetId !== selection.targetId || scope.generation !== selection.generation) throw new Error(rule.stale);
  }
  if (selection.owner === "desktop") rule.checkForDesktop?.(rest[0]);
  else if (rule.outOfReach) throw new Error(rule.outOfReach);
  return rest;
}

function takeScope({ position }: ScopeRule, args: readonly unknown[]): { scope?: unknown; rest: unknown[] } {
  if (position !== undefined) return { scope: args[position], rest: args.slice(0, position) };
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

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null;
}

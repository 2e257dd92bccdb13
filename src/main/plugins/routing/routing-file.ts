/*
 * Keeps the routing rules of each plugin and the routing state of each conversation together in
 * one JSON document. Reading drops single entries that don't fit, and each write replaces the
 * whole value, so every setter reads the current one first and carries the other half over.
 */
import { createJsonDocument } from "@riziro/session-store/files";
import { isRecord } from "@riziro/shared";
import type { PluginRouting } from "@riziro/shared/messages";
import type { ModelRoutingRule } from "@riziro/shared/plugins";
import { rulesSchema } from "./rules";

interface Stored {
  rules: Record<string, ModelRoutingRule[]>;
  /** By conversation. */
  sessions: Record<string, PluginRouting>;
}

export function createRoutingFile(path: string) {
  const document = createJsonDocument<Stored>({
    path,
    initial: () => ({ rules: {}, sessions: {} }),
    parse(stored) {
      // Only a wrong outer shape is an error. Below it, one bad entry costs just itself.
      if (!isRecord(stored) || !isRecord(stored.rules) || !isRecord(stored.sessions)) throw new Error("不是路由规则");
      // A list that fails the schema goes as a whole, even if one rule in it is at fault. Other
      // plugins keep theirs.
      const rules = Object.entries(stored.rules).flatMap(([id, list]) => {
        const { data } = rulesSchema.safeParse(list);
        return data ? [[id, data]] : [];
      });
      const sessions = Object.entries(stored.sessions).filter(([, state]) => isRouting(state));
      return { rules: Object.fromEntries(rules), sessions: Object.fromEntries(sessions) } as Stored;
    },
  });
  const read = () => document.read().value;
  // Keys come from callers, and a plain lookup of "constructor" would find an inherited function
  // instead of nothing.
  const own = <Value>(record: Record<string, Value>, key: string) =>
    Object.hasOwn(record, key) ? record[key] : undefined;

  return {
    rulesOf: (pluginId: string): ModelRoutingRule[] => own(read().rules, pluginId) ?? [],
    setRules(pluginId: string, list: ModelRoutingRule[]): void {
      const { rules, sessions } = read();
      document.write({ rules: { ...rules, [pluginId]: list }, sessions });
    },
    sessionOf: (key: string): PluginRouting | undefined => own(read().sessions, key),
    setSession(key: string, state: PluginRouting): void {
      const { rules, sessions } = read();
      document.write({ rules, sessions: { ...sessions, [key]: state } });
    },
    // A null `pluginId` becomes an empty list, which flatMap removes, and the Set removes repeats:
    // conversations with "a", null and "a" give ["a"].
    followed: (): string[] => [...new Set(Object.values(read().sessions).flatMap(({ pluginId }) => pluginId ?? []))],
    /** Its conversations stay with it, should it come back; until then they go by the person's own choice. */
    forget(pluginId: string): void {
      const { rules, sessions } = read();
      const { [pluginId]: list, ...others } = rules;
      // Nothing is written for a plugin without rules. An empty list still counts as one and is
      // removed.
      if (list) document.write({ rules: others, sessions });
    },
  };
}

/**
 * Null is a valid state, but a missing `pluginId` is not, and such a conversation is dropped on
 * reading.
 */
const isRouting = (state: unknown): boolean =>
  isRecord(state) && (state.pluginId === null || typeof state.pluginId === "string");

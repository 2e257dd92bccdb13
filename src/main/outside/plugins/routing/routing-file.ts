/*
 * Keeps two tables in one JSON document: the rules by plugin, and by conversation the plugin it
 * follows. A change reads the current value, builds new tables and writes both back, so the table
 * it leaves alone has to be passed along or it would be lost.
 */
import { createJsonDocument } from "@riziro/storage/files";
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
    // A document of the wrong outer shape throws, but a bad entry costs only itself: if one
    // plugin's list fails the schema, that list is dropped and the others stay.
    parse(stored) {
      if (!isRecord(stored) || !isRecord(stored.rules) || !isRecord(stored.sessions)) throw new Error("不是路由规则");
      const rules = Object.entries(stored.rules).flatMap(([id, list]) => {
        const { data } = rulesSchema.safeParse(list);
        return data ? [[id, data]] : [];
      });
      const sessions = Object.entries(stored.sessions).filter(([, state]) => isRouting(state));
      return { rules: Object.fromEntries(rules), sessions: Object.fromEntries(sessions) } as Stored;
    },
  });
  const read = () => document.read().value;
  // Looks at own properties only, so that a key such as "constructor" gives undefined and not what
  // each object inherits.
  const own = <Value>(record: Record<string, Value>, key: string) =>
    Object.hasOwn(record, key) ? record[key] : undefined;

  return {
    rulesOf: (pluginId: string): ModelRoutingRule[] => own(read().rules, pluginId) ?? [],
    setRules(pluginId: string, list: ModelRoutingRule[]): void {
      const { rules, sessions } = read();
      document.write({ rules: { ...rules, [pluginId]: list }, sessions });
    },
    sessionOf: (key: string): PluginRouting | undefined => own(read().sessions, key),
    /** Without a state it is forgotten. */
    setSession(key: string, state?: PluginRouting): void {
      const { rules, sessions } = read();
      const { [key]: known, ...others } = sessions;
      // Forgetting an unknown key writes nothing. Without a state the last spread adds no entry,
      // which is how the key goes away.
      if (known || state) document.write({ rules, sessions: { ...others, ...(state && { [key]: state }) } });
    },
    followed: (): string[] => [...new Set(Object.values(read().sessions).flatMap(({ pluginId }) => pluginId ?? []))],
    /** With all conversations that followed it, whose keys it gives back. */
    forget(pluginId: string): string[] {
      const { rules, sessions } = read();
      const { [pluginId]: list, ...others } = rules;
      const left = Object.keys(sessions).filter((key) => sessions[key]!.pluginId === pluginId);
      const kept = Object.fromEntries(Object.entries(sessions).filter(([key]) => !left.includes(key)));
      // An empty list is truthy too, so a plugin that had written no more than [] still has its
      // entry removed.
      if (list || left.length > 0) document.write({ rules: others, sessions: kept });
      return left;
    },
  };
}

const isRouting = (state: unknown): boolean =>
  isRecord(state) && (state.pluginId === null || typeof state.pluginId === "string");

/** Whether the person still wants to hear that a Skill has no card. */
import { createJsonDocument } from "@riziro/storage/files";

/**
 * Stores a JSON list of keys for dismissed reminders: callers build a key with keyOf, hand it to
 * dismiss, and look it up in dismissed.
 */
export type CardReminders = ReturnType<typeof createCardReminders>;

export function createCardReminders(path: string) {
  const file = createJsonDocument<string[]>({
    path,
    initial: () => [],
    parse(stored) {
      if (!Array.isArray(stored)) throw new Error("no list of reminders");
      return stored.filter((key) => typeof key === "string");
    },
  });
  return {
    dismissed: (): ReadonlySet<string> => new Set(file.read().value),
    // A missing part drops out: "workspace", "a", "w" gives "workspace:w:a", and "global", "a"
    // gives "global:a".
    keyOf: (scope: "workspace" | "global", id: string, workspaceSlug?: string) =>
      [scope, workspaceSlug, id].filter(Boolean).join(":"),
    dismiss: (key: string): void => file.write([...new Set([...file.read().value, key])]),
  };
}

/** What the user's copies of the default Skills were when the program put them there. */
import { join } from "node:path";
import { isRecord } from "@riziro/shared";
import { createJsonDocument, type JsonDocument } from "../files";

export type DefaultSkillEntry =
  | { owner: "managed"; bundledHash: string; bundledVersion: string }
  /** With a hash: a managed copy that the user changed. Without: one that was there before anybody kept records. */
  | { owner: "user-owned"; bundledHash?: string; bundledVersion?: string };

export type DefaultSkillEntries = Map<string, DefaultSkillEntry>;

export function openSyncState(directory: string): JsonDocument<DefaultSkillEntries> {
  const document = createJsonDocument<{ version: 1; skills: Record<string, unknown> }>({
    path: join(directory, ".sync-state.json"),
    initial: () => ({ version: 1, skills: {} }),
    parse(stored) {
      if (!isRecord(stored) || stored.version !== 1 || !isRecord(stored.skills)) throw new Error("no sync state");
      return { version: 1, skills: stored.skills };
    },
  });
  return {
    read() {
      const { state, value } = document.read();
      const entries = Object.entries(value.skills).filter((entry): entry is [string, DefaultSkillEntry] =>
        isEntry(entry[1]),
      );
      return { state, value: new Map(entries) };
    },
    write: (entries) => document.write({ version: 1, skills: Object.fromEntries(entries) }),
  };
}

function isEntry(value: unknown): value is DefaultSkillEntry {
  if (!isRecord(value)) return false;
  const { owner, bundledHash, bundledVersion } = value;
  const hasBaseline = typeof bundledHash === "string" && typeof bundledVersion === "string";
  return owner === "managed" ? hasBaseline : owner === "user-owned" && (hasBaseline || bundledHash === undefined);
}

/** What lies on the disk under the name of a session: only that can be known to belong to one that is gone. */
import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { measure, namesIn, statsOf, type Room } from "@riziro/storage/files";
import type { ConfigLayout } from "@riziro/storage/root";

export type TracedCategory = "agent-sessions" | "sdk-config" | "agent-checkpoints" | "workspaces";

interface SessionTrace {
  sessionId: string;
  path: string;
}

export interface Leftover extends Room {
  path: string;
  /** The leftover is in use as soon as one of these exists. */
  ids: readonly string[];
}

/** The Claude runtime names a folder after the one that the session works in. */
const SESSION = /(?:^|-sessions-)([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})(?=$|[-.])/;

const foldersOf = (layout: ConfigLayout, slugs: readonly string[]): Record<TracedCategory, string[]> => ({
  "agent-sessions": [
    layout.agentSessionsDir,
    layout.agentTurnNotesDir,
    layout.attachmentBackupsDir,
    layout.visualizationsDir,
  ],
  "sdk-config": [join(layout.sdkConfigDir, "pi-sessions"), join(layout.sdkConfigDir, "projects")],
  "agent-checkpoints": [layout.agentCheckpointsDir, layout.agentRewindDir],
  // What lies beside these folders is the person's, whatever its name looks like.
  workspaces: slugs.map((slug) => join(layout.agentWorkspacesDir, slug, "sessions")),
});

/** Throws for a folder that cannot be read. */
async function tracesIn(folder: string): Promise<SessionTrace[]> {
  return (await namesIn(folder)).flatMap((name) => {
    const [, sessionId] = SESSION.exec(name) ?? [];
    return sessionId ? [{ sessionId, path: join(folder, name) }] : [];
  });
}

interface LeftoverSearch {
  layout: ConfigLayout;
  /** Of the workspaces that the application keeps. */
  slugs: readonly string[];
  /** Sessions, and the runtime sessions that they go on with. */
  existing: ReadonlySet<string>;
  /** What has changed since may belong to work that is under way. */
  before: number;
}

export async function findLeftovers(category: TracedCategory, search: LeftoverSearch): Promise<Leftover[]> {
  const { layout, existing, before } = search;
  const found: Leftover[] = [];
  for (const folder of foldersOf(layout, search.slugs)[category]) {
    for (const { sessionId, path } of await tracesIn(folder)) {
      // A copy that somebody has made of a working folder is theirs.
      if (existing.has(sessionId) || (category === "workspaces" && basename(path) !== sessionId)) continue;
      const inside = category === "sdk-config" ? await runtimeSessionsIn(path) : [];
      // A session can go on with what another one's runtime has begun.
      if (inside.some((id) => existing.has(id))) continue;
      const besides = inside.flatMap((id) =>
        ["file-history", "tasks"].map((name) => join(layout.sdkConfigDir, name, id)),
      );
      for (const one of [path, ...besides]) {
        const stats = await statsOf(one);
        if (stats && stats.ctimeMs < before)
          found.push({ path: one, ids: [sessionId, ...inside], ...(await measure(one)) });
      }
    }
  }
  return found;
}

async function runtimeSessionsIn(folder: string): Promise<string[]> {
  const names = await readdir(folder).catch((): string[] => []);
  return names.flatMap((name) => (name.endsWith(".jsonl") ? [name.slice(0, -".jsonl".length)] : []));
}

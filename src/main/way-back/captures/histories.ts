/** What the versions of all projects' files take together: each repository has its own limit, but projects add up. */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { measure, statsOf, type Room } from "@riziro/storage/files";
import { shadowPathsOf } from "@riziro/storage/shadow-git";

const MOST_BYTES = 10 * 1024 ** 3;
const DAY_MS = 86_400_000;

interface History extends Room {
  workspaceId: string;
  usedAt: number;
}

/** `letGo` answers false when somebody works there. */
export function createHistories(shadowDir: string, letGo: (workspaceId: string) => Promise<boolean>) {
  /** The last used first. */
  async function all(): Promise<History[]> {
    const found: History[] = [];
    for (const workspaceId of await readdir(shadowDir).catch((): string[] => [])) {
      const room = await measure(join(shadowDir, workspaceId, "repo.git"));
      if (room.bytes === 0) continue;
      // Each turn leaves a line there.
      const used = await statsOf(shadowPathsOf(shadowDir, workspaceId).attributionsPath);
      found.push({ workspaceId, usedAt: used?.mtimeMs ?? 0, ...room });
    }
    return found.sort((a, b) => b.usedAt - a.usedAt);
  }

  async function remove(histories: readonly History[]): Promise<Room> {
    const freed: Room = { bytes: 0, count: 0 };
    for (const { workspaceId, bytes } of histories) {
      if (!(await letGo(workspaceId))) continue;
      freed.bytes += bytes;
      freed.count++;
    }
    return freed;
  }

  const unused = async (days: number) => {
    const until = Date.now() - days * DAY_MS;
    return (await all()).filter(({ usedAt }) => usedAt < until);
  };

  return {
    /** Of projects in which no agent has worked for so many days. */
    unusedHistories: async (days: number): Promise<Room> => {
      const found = await unused(days);
      return { bytes: found.reduce((sum, { bytes }) => sum + bytes, 0), count: found.length };
    },
    removeUnusedHistories: async (days: number): Promise<Room> => remove(await unused(days)),
    /** Lets go of the longest unused, and never of the last one. */
    async keepHistoriesWithin(limit = MOST_BYTES): Promise<Room> {
      let room = limit;
      const [last, ...others] = await all();
      room -= last?.bytes ?? 0;
      return remove(others.filter(({ bytes }) => bytes > room || ((room -= bytes), false)));
    },
  };
}

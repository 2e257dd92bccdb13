/** What the versions of all projects' files take together: each repository has its own limit, but projects add up. */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { measure, roomOf, statsOf, type Room } from "@riziro/storage/files";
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
      // Each turn leaves a line in this file.
      const used = await statsOf(shadowPathsOf(shadowDir, workspaceId).attributionsPath);
      found.push({ workspaceId, usedAt: used?.mtimeMs ?? 0, ...room });
    }
    return found.sort((a, b) => b.usedAt - a.usedAt);
  }

  async function remove(histories: readonly History[]): Promise<Room> {
    const gone: History[] = [];
    for (const history of histories) if (await letGo(history.workspaceId)) gone.push(history);
    return roomOf(gone);
  }

  const unused = async (days: number) => {
    const until = Date.now() - days * DAY_MS;
    return (await all()).filter(({ usedAt }) => usedAt < until);
  };

  return {
    /** Of projects in which no agent has worked for so many days. */
    unusedHistories: async (days: number): Promise<Room> => roomOf(await unused(days)),
    removeUnusedHistories: async (days: number): Promise<Room> => remove(await unused(days)),
    /** Lets go of the longest unused, and never of the last one. */
    async keepHistoriesWithin(limit = MOST_BYTES): Promise<Room> {
      const [last, ...others] = await all();
      let room = limit - (last?.bytes ?? 0);
      const tooMuch: History[] = [];
      for (const history of others) {
        if (history.bytes > room) tooMuch.push(history);
        else room -= history.bytes;
      }
      return remove(tooMuch);
    },
  };
}

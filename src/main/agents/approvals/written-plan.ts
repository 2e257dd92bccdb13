/** A plan that the agent hands in without its words. It has written them down, mostly in an earlier turn. */
import { lstat } from "node:fs/promises";
import { join, resolve } from "node:path";
import { namesIn, readPlainFile, resolveInside } from "@riziro/storage/files";
import { writeTime } from "@riziro/shared/written-times";

const MOST_BYTES = 1_000_000;
const MINUTE_MS = 60_000;

export const readPlan = (file: string): Promise<string | undefined> =>
  readPlainFile(file, MOST_BYTES).then(String, () => undefined);

/** The newest one of this session. It says when it was written: the agent may have meant another that it only told. */
export async function newestPlan(planDirectory: string): Promise<string | undefined> {
  try {
    const folder = resolveInside(resolve(planDirectory, "../.."), planDirectory);
    const names = (await namesIn(folder)).filter((name) => /\.(md|markdown)$/i.test(name));
    const files = await Promise.all(names.map(async (name) => ({ name, stats: await lstat(join(folder, name)) })));
    const [newest] = files.filter(({ stats }) => stats.isFile()).sort((a, b) => b.stats.mtimeMs - a.stats.mtimeMs);
    const plan = newest && (await readPlan(join(folder, newest.name)));
    if (!plan) return undefined;
    const time = newest.stats.mtimeMs;
    return `计划文件 ${newest.name}，写于 ${writeTime(time - (time % MINUTE_MS))}：\n\n${plan}`;
  } catch {
    return undefined;
  }
}

/**
 * One life of a workspace's shadow repository: `node program.js <folder> <what> <git> [<changes until death>]`. It first
 * prints what it finds unfinished.
 */
import { readFileSync, writeSync } from "node:fs";
import { join } from "node:path";
import { createGit } from "@riziro/storage/git";
import { openShadowRepository, type TurnAttribution } from "@riziro/storage/shadow-git";
import { orderDeath, watchDiskChanges } from "./sudden-death";

const [folder = "", what, gitPath = "", afterCalls] = process.argv.slice(2);
const roots = [{ rootId: "w", rootPath: join(folder, "project"), kind: "project" as const }];

watchDiskChanges();
const repository = await openShadowRepository(createGit(gitPath), {
  shadowDir: join(folder, "shadow"),
  workspaceId: "w",
});
/**
 * What the previous life left is settled and counted before this one captures anything, so the
 * numbers speak of the previous life alone.
 */
const unfinished = {
  restore: !!(await repository.settleInterruptedRestore()),
  captures: repository.unfinishedCaptures().length,
};
// Printed before the death is ordered: way-back.ts parses this output even from a life that is
// killed afterwards.
writeSync(1, JSON.stringify(unfinished));
if (afterCalls) orderDeath({ afterCalls: Number(afterCalls), part: 0.5 });

/**
 * False for a capture, which then skips the restore below.
 */
const record = what === "restore" && (JSON.parse(readFileSync(join(folder, "turn.json"), "utf8")) as TurnAttribution);
/**
 * A restore first captures the files as they are now, and passes that commit on to restore().
 */
const { result } = await repository.capture(record ? "rewind-before" : "turn-before", roots);
if (!result.ok) throw new Error(result.error);
if (record) await repository.restore({ records: [record], except: [], including: [] }, result.commitId);
repository.saveManifest();

/**
 * Merges, rebases and cherry-picks that have stopped half-way. Whoever takes back the turn that began one wants it gone:
 * the next commit would record it as done. The files come back by other means, so only git's own records are touched, and
 * they are kept beside the others until somebody wants them again.
 */
import { cp, mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { OpenGitOperation } from "@riziro/shared/messages";
import { entryAt, type Repositories } from "./repositories";

/** What is needed to go on with it. */
export interface AbandonedOperation {
  root: string;
  /** The commits on which git stood in the middle of it, and has stood since. */
  headBefore: string;
  headSince: string;
  keptIn: string;
}

/** Written once, when it begins. A rebase also picks, and a pick of several has a list. */
const BEGINNINGS: [file: string, kind: OpenGitOperation["kind"]][] = [
  ["rebase-merge/onto", "rebase"],
  ["rebase-apply/onto", "rebase"],
  ["MERGE_HEAD", "merge"],
  ["sequencer/head", "cherry-pick"],
  ["CHERRY_PICK_HEAD", "cherry-pick"],
  ["REVERT_HEAD", "revert"],
];
const OWN_FILES = `index MERGE_HEAD MERGE_MODE MERGE_MSG AUTO_MERGE CHERRY_PICK_HEAD REVERT_HEAD REBASE_HEAD
  rebase-merge rebase-apply sequencer HEAD`.split(/\s+/);
const KEPT = "riziro-abandoned";

export function createOpenOperations({ ask, run, findGitRoots }: Repositories) {
  const folderOf = async (root: string) => (await ask(root, "rev-parse", "--absolute-git-dir"))?.trim();
  const headOf = async (root: string) => (await ask(root, "rev-parse", "HEAD"))?.trim() ?? "";

  async function operationIn(root: string): Promise<(OpenGitOperation & { at: number }) | undefined> {
    const folder = await folderOf(root);
    for (const [file, kind] of folder ? BEGINNINGS : []) {
      const found = await entryAt(join(folder!, file));
      if (found) return { root, kind, at: found.mtimeMs };
    }
    return undefined;
  }

  async function change(root: string, ...args: string[]): Promise<void> {
    const result = await run(root, args);
    if (!result?.ok) throw new Error(`git ${args.join(" ")}: ${result?.stderr.trim()}`);
  }

  return {
    /** The operations that are open in the repositories at these folders, and were begun at a time that counts. */
    async openOperations(folders: readonly string[], counts: (at: number) => boolean): Promise<OpenGitOperation[]> {
      const roots = new Set((await Promise.all(folders.map(findGitRoots))).flat());
      const open = await Promise.all([...roots].map(operationIn));
      return open.flatMap((operation) =>
        operation && counts(operation.at) ? [{ root: operation.root, kind: operation.kind }] : [],
      );
    },

    async abandonOperation({ root, kind }: OpenGitOperation): Promise<AbandonedOperation> {
      const folder = (await folderOf(root))!;
      const keptIn = join(folder, KEPT);
      const headBefore = await headOf(root);
      await rm(keptIn, { recursive: true, force: true });
      await mkdir(keptIn);
      for (const name of OWN_FILES) {
        if (await entryAt(join(folder, name))) await cp(join(folder, name), join(keptIn, name), { recursive: true });
      }
      const read = (name: string) => readFile(join(folder, name), "utf8").then((text) => text.trim());
      if (kind === "rebase") {
        const state = (await entryAt(join(folder, "rebase-merge"))) ? "rebase-merge" : "rebase-apply";
        const [branch, start] = [await read(`${state}/head-name`), await read(`${state}/orig-head`)];
        await change(root, "rebase", "--quit");
        await rm(join(folder, "REBASE_HEAD"), { force: true });
        if (branch.startsWith("refs/")) await change(root, "symbolic-ref", "HEAD", branch);
        else await change(root, "update-ref", "--no-deref", "HEAD", start);
        await change(root, "reset", "-q");
      } else {
        const start = await read("sequencer/head").catch(() => "HEAD");
        if (kind !== "merge") await change(root, kind, "--quit");
        await change(root, "reset", "-q", start);
      }
      return { root, headBefore, headSince: await headOf(root), keptIn };
    },

    /** Unless git has gone on since. */
    async resumeOperation({ root, headBefore, headSince, keptIn }: AbandonedOperation): Promise<void> {
      const folder = await folderOf(root);
      if (!folder || (await headOf(root)) !== headSince || (await operationIn(root))) return;
      const head = await readFile(join(keptIn, "HEAD"), "utf8");
      await writeFile(join(folder, "HEAD"), head);
      if (head.startsWith("ref:")) await change(root, "update-ref", "HEAD", headBefore);
      for (const name of OWN_FILES.slice(0, -1)) {
        if (await entryAt(join(keptIn, name))) await cp(join(keptIn, name), join(folder, name), { recursive: true });
      }
      await rm(keptIn, { recursive: true });
    },
  };
}

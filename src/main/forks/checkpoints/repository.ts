/** The bare repository in which one session's checkpoints share what has not changed between them. */
import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join, sep } from "node:path";
import { atomicWriteFile } from "@riziro/session-store/files";
import type { Git, HermeticOptions } from "@riziro/session-store/git";

export type CheckpointRepository = ReturnType<typeof checkpointRepository>;

export const REPOSITORY_NAME = "shadow.git";
const REFS = "refs/checkpoints/";
/** This file outranks every ".gitattributes" of the folder, so bytes are stored and come back as they are. */
const NO_CONVERSION = "* -text -eol -filter -ident -working-tree-encoding\n";

export function checkpointRepository(git: Git, sessionDir: string) {
  const dir = join(sessionDir, REPOSITORY_NAME);
  const attributes = join(dir, "info", "attributes");

  async function run(args: string[], options?: HermeticOptions): Promise<string> {
    const { ok, stdout, stderr } = await git.run(["-c", "core.longpaths=true", ...args], { gitDir: dir, ...options });
    if (!ok) throw new Error(stderr.trim() || `git ${args[0]} 失败`);
    return stdout;
  }
  const listOf = (output: string) => output.split("\0").filter(Boolean);
  const inputOf = (paths: readonly string[]) => paths.map((path) => `${path}\0`).join("");
  const updateIndex = (how: string[], paths: readonly string[], workTree: string) =>
    run(["update-index", ...how, "-z", "--stdin"], { workTree, input: inputOf(paths) });

  return {
    dir,
    refOf: (id: string) => REFS + id,

    /** Answers with the tree of these files, and with those that it does not hold after all. */
    async writeTree(workTree: string, files: readonly string[]): Promise<{ treeSha: string; failures: string[] }> {
      if (!existsSync(attributes)) {
        const { ok, stderr } = await git.run(["init", "--bare", "--quiet", "--template=", dir]);
        if (!ok) throw new Error(`影子仓库初始化失败: ${stderr.trim()}`);
        await atomicWriteFile(attributes, NO_CONVERSION);
      }
      // Nobody else works here, so a killed host has left it.
      await rm(join(dir, "index.lock"), { force: true });
      const indexed = async () => listOf(await run(["ls-files", "-z"], { workTree }));
      const wanted = new Set(files);
      const stale = (await indexed()).filter((path) => !wanted.has(path));
      if (stale.length > 0) await updateIndex(["--force-remove"], stale, workTree);

      // One file that cannot be read fails all: halves are tried until it is alone, and its older self leaves too.
      async function add(paths: readonly string[]): Promise<void> {
        try {
          await updateIndex(["--add", "--replace"], paths, workTree);
        } catch {
          if (paths.length <= 1) return void (await updateIndex(["--force-remove"], paths, workTree));
          await add(paths.slice(0, paths.length >> 1));
          await add(paths.slice(paths.length >> 1));
        }
      }
      await add(files);
      const held = new Set(await indexed());
      return { treeSha: (await run(["write-tree"])).trim(), failures: files.filter((path) => !held.has(path)) };
    },

    async commit(treeSha: string, ref: string, message: string): Promise<string> {
      const commitSha = (await run(["commit-tree", treeSha], { input: message })).trim();
      await run(["update-ref", ref, commitSha]);
      return commitSha;
    },

    async measure(): Promise<number> {
      const sizes = (await run(["count-objects", "-v"]).catch(() => "")).matchAll(/^size(?:-pack)?: (\d+)/gm);
      return [...sizes].reduce((sum, [, kibibytes]) => sum + Number(kibibytes) * 1024, 0);
    },

    /** The files of the first tree that the second has in another form, or not at all. */
    differing: async (treeSha: string, otherSha: string) =>
      listOf(await run(["diff-tree", "-r", "-z", "--no-renames", "--name-only", "--diff-filter=a", treeSha, otherSha])),

    /** Writes files of a tree into an empty folder. */
    async extract(treeSha: string, paths: readonly string[], folder: string): Promise<void> {
      const place = { workTree: folder, indexFile: `${folder}.index` };
      try {
        await run(["read-tree", treeSha], place);
        await run(["checkout-index", "-f", "-z", "--stdin", `--prefix=${folder}${sep}`], {
          ...place,
          input: inputOf(paths),
        });
      } finally {
        await rm(place.indexFile, { force: true });
      }
    },

    async keepOnly(refs: readonly string[]): Promise<void> {
      const all = (await run(["for-each-ref", "--format=%(refname)", REFS])).split("\n");
      const gone = all.filter((ref) => ref && !refs.includes(ref));
      if (gone.length === 0) return;
      await run(["update-ref", "--stdin"], { input: gone.map((ref) => `delete ${ref}\n`).join("") });
      await run(["prune", "--expire=now"]);
    },
  };
}

/**
 * The bare repository itself. Git is handed contents and never a path of the person's, so no attribute, filter or nested
 * repository can have a say. A capture takes one process however many files have changed, and none when they are few.
 * Where no git is installed, every object is written and read by `loose-objects.ts`.
 */
import { randomUUID } from "node:crypto";
import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { utimes } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { deflate, deflateSync } from "node:zlib";
import { atomicWriteFile, atomicWriteFileSync, ensureFolder, nameFromDisk } from "../files";
import type { Git, HermeticOptions } from "../git";
import { sideBySide } from "../work";
import { commitCommands, gitModeOf, WHO, type TreeDelta } from "./commit";
import type { ShadowPaths } from "./layout";
import { createLooseObjects } from "./loose-objects";
import { isMade, makeRepository } from "./make-repository";
import type { Replacement } from "./records";
import { EMPTY_TREE, idOf, objectIdOf, putFile, readTree, replacementsIn, treesIn, type Tree } from "./trees";

export type ObjectStore = Awaited<ReturnType<typeof openObjectStore>>;

/** A commit that git can read whole. */
interface Head {
  commitId: string;
  treeSha: string;
  /** By the roots' ids. */
  rootTrees: ReadonlyMap<string, string>;
  /** Unknown after a commit of git's own. */
  tree?: Tree;
}

export const EMPTY_BLOB = "e69de29bb2d1d6434b8b29ae775ad8c2e48c5391";
const KEPT_REF = "refs/kept";
/** With glibc, git otherwise gives memory back and takes it again for every file: 20,000 took 25 s instead of 0.5. */
const KEEP_MEMORY = { MALLOC_TRIM_THRESHOLD_: String(256 * 1024 ** 2) };
/** So much of what a restore works with stays in memory: a file for each of thousands takes longer than all else. */
const HELD_BYTES = 64 * 1024 ** 2;
const BATCH_BYTES = 64 * 1024 ** 2;
/** So many files are written sooner than git has started. */
const FEW = 8;
const SAVED_AT_ONCE = 16;
const NEW_LINE = Buffer.from("\n");
/** Of files, and not of links. */
const REPLACEMENT = /:\d+ 10\d+ (\w+) (\w+) [AMT]\0([^\0]+)/g;
const named = <Item extends { path: string }>(item: Item): Item => ({
  ...item,
  path: nameFromDisk(Buffer.from(item.path, "latin1")),
});
const LONGEST_LISTING = 256 * 1024 ** 2;
const COMPRESSION = { level: 1 };

export const isObjectId = (value: unknown): value is string => typeof value === "string" && /^[\da-f]{40}$/.test(value);
export const blobIdOf = (bytes: Uint8Array) => objectIdOf("blob", bytes);
const objectOf = (kind: string, bytes: Uint8Array) => Buffer.concat([Buffer.from(`${kind} ${bytes.length}\0`), bytes]);

/** Of a disk that is full git tells only which of its own files it could not write. */
const DAMAGED = "历史中保存的旧内容已损坏";

const reasonIn = (stderr: string) =>
  /unable to write|no space left|write error/i.test(stderr) ? "文件快照无法写入磁盘，可能是空间不足" : stderr.trim();

/** On Windows a virus scanner may hold a new file for longer. What was done with it is done, and the next start clears up. */
function clear(temporaryFolder: string): void {
  try {
    rmSync(temporaryFolder, { recursive: true, force: true, maxRetries: 3 });
  } catch (error) {
    console.warn("[Shadow Git] 暂时无法清理临时文件:", error);
  }
}

export async function openObjectStore(git: Git | undefined, { repoDir, tempDir, headRef, manifestPath }: ShadowPaths) {
  const loose = git ? undefined : createLooseObjects(repoDir);

  async function run(args: string[], options?: HermeticOptions): Promise<string> {
    if (!git) throw new Error("git 不可用");
    const result = await git.run(args, { gitDir: repoDir, ...options });
    if (!result.ok) throw new Error(reasonIn(result.stderr) || `git ${args[0]} 失败（exit=${result.code}）`);
    return result.stdout;
  }

  let head: Head | undefined;
  const headFile = join(repoDir, headRef);
  const headOnDisk = () => (existsSync(headFile) ? readFileSync(headFile, "utf8").trim() : undefined);
  const moveHead = (commitId: string) => atomicWriteFileSync(headFile, `${commitId}\n`);

  /** Undefined when a part of it is missing. */
  async function treeOf(commitId: string): Promise<Tree | undefined> {
    if (!git) return loose!.treeOf(commitId);
    const place = { gitDir: repoDir, maxOutputBytes: LONGEST_LISTING };
    const { ok, code, stderr, stdoutBytes } = await git.run(["ls-tree", "-r", "-t", "-z", commitId], place);
    if (code === null) throw new Error(stderr.trim());
    return ok ? readTree(stdoutBytes) : undefined;
  }

  /** Mends a repository that git cannot work with, and keeps the contents that it still has. True when it had to. */
  async function check(): Promise<boolean> {
    // Nobody else works here, so these are what a killed host has left.
    for (const ref of [headRef, KEPT_REF]) rmSync(join(repoDir, `${ref}.lock`), { force: true });
    clear(tempDir);
    head = undefined;
    const commitId = headOnDisk();
    if (isObjectId(commitId) && isMade(repoDir)) {
      const tree = await treeOf(commitId);
      head = tree && headOf(commitId, tree);
    }
    if (head) return false;
    // The manifest would name objects that are not there, and a head without its commit would refuse every later one.
    for (const path of [manifestPath, headFile, join(repoDir, KEPT_REF)]) rmSync(path, { force: true });
    await makeRepository(git ?? loose!, repoDir);
    return true;
  }
  await check();

  const objectFile = (sha: string) => join(repoDir, "objects", sha.slice(0, 2), sha.slice(2));

  let unsent = new Map<string, Uint8Array>();
  let unsentBytes = 0;
  /** Git has not said yet that they are on the disk. */
  const unconfirmed = new Set<string>();

  function takeUnsent() {
    const taken = unsent;
    unsent = new Map();
    unsentBytes = 0;
    return taken;
  }

  async function send(contents: ReadonlyMap<string, Uint8Array>, commands = ""): Promise<string> {
    const blobs = [...contents.values()].flatMap((bytes) => [
      Buffer.from(`blob\ndata ${bytes.length}\n`),
      bytes,
      NEW_LINE,
    ]);
    const input = Buffer.concat([...blobs, Buffer.from(`${commands}done\n`)]);
    const answer = await run(["fast-import", "--quiet", "--done", "--force", "--depth=0"], { input, env: KEEP_MEMORY });
    for (const sha of contents.keys()) unconfirmed.delete(sha);
    return answer;
  }

  /**
   * Past all that waits, in a file as git makes it: calls of agents wait for this, and a process takes longer than the
   * writing. A thinning that is going on leaves it alone, because it is fresh.
   */
  async function saveBlob(sha: string, bytes: Uint8Array): Promise<void> {
    const path = objectFile(sha);
    const now = new Date();
    if (existsSync(path)) await utimes(path, now, now);
    else await atomicWriteFile(path, await promisify(deflate)(objectOf("blob", bytes), COMPRESSION));
    unconfirmed.delete(sha);
  }

  /** For trees and commits: after a power cut, `check` notices what is missing, and they can be made again. */
  function saveUnflushed(kind: string, sha: string, bytes: Uint8Array): void {
    const path = objectFile(sha);
    if (statSync(path, { throwIfNoEntry: false })?.size) return;
    atomicWriteFileSync(path, deflateSync(objectOf(kind, bytes), COMPRESSION), 0o600, { isFlushed: false });
  }

  async function saveAll(contents: ReadonlyMap<string, Uint8Array>): Promise<void> {
    await sideBySide([...contents], SAVED_AT_ONCE, ([sha, bytes]) => saveBlob(sha, bytes));
  }

  /** Writes that go on. A look may be saving what a capture has read, and that capture's commit has to wait for it. */
  let underWay: Promise<unknown> = Promise.resolve();
  async function flush(): Promise<void> {
    const contents = takeUnsent();
    const writing = git && contents.size > FEW ? send(contents) : saveAll(contents);
    const written = writing.catch((error: unknown) => {
      unsent = new Map([...contents, ...unsent]);
      throw error;
    });
    underWay = Promise.allSettled([underWay, written]).then(() => {});
    await written;
  }

  /** All that a commit may name and that is not on the disk yet. */
  async function takeForCommit() {
    const contents = takeUnsent();
    await underWay;
    return new Map([...contents, ...takeUnsent()]);
  }

  async function commitMany(parent: Head | undefined, message: string, roots: readonly TreeDelta[]): Promise<Head> {
    const commands = commitCommands(headRef, parent?.commitId, message, roots);
    const answer = await send(await takeForCommit(), commands);
    const answers = answer.trimEnd().split("\n");
    const [commitId = "", treeSha = "", ...trees] = [answers.pop()!, ...answers].map(
      (line) => /^(?:\d+ tree )?([\da-f]{40})/.exec(line)?.[1] ?? EMPTY_TREE,
    );
    const rootTrees = new Map(roots.map(({ rootId }, index) => [rootId, trees[index]!]));
    if (parent?.treeSha !== treeSha) return { commitId, treeSha, rootTrees };
    moveHead(parent.commitId);
    return { ...parent, rootTrees };
  }

  /** The tree that a commit changes. With git the parent has all roots, or git would be asked for each other one. */
  async function treeToChange(parent: Head | undefined, roots: readonly TreeDelta[]): Promise<Tree | undefined> {
    if (parent && holdsJust(parent, roots)) return parent.tree ?? treeOf(parent.commitId);
    const inside = roots.map(
      ({ rootId, treeSha }) => [rootId, loose!.treeAt(treeSha) ?? { inside: new Map() }] as const,
    );
    return { inside: new Map([["roots", { inside: new Map(inside) }]]) };
  }

  async function commitFew(parent: Head | undefined, message: string, roots: readonly TreeDelta[]): Promise<Head> {
    const tree = await treeToChange(parent, roots);
    if (!tree) throw new Error("Shadow Git 仓库已损坏");
    await saveAll(await takeForCommit());
    for (const { rootId, files } of roots) {
      const entries = [...files].map(([path, file]) => [`roots/${rootId}/${path}`, file] as const);
      // Removals first: a folder may stand where a file stood.
      for (const [path, file] of entries) if (!file) putFile(tree, path, undefined);
      for (const [path, file] of entries) if (file) putFile(tree, path, { mode: gitModeOf(file), id: file.sha });
    }
    const treeSha = idOf(tree, (id, bytes) => saveUnflushed("tree", id, bytes));
    if (parent && treeSha === parent.treeSha) return { ...parent, tree };
    const commitId = saveCommit(treeSha, message, parent?.commitId);
    return headOf(commitId, tree);
  }

  function saveCommit(treeSha: string, message: string, parentId?: string): string {
    const by = `${WHO} ${Math.floor(Date.now() / 1000)} +0000`;
    const parent = parentId ? [`parent ${parentId}`] : [];
    const lines = [`tree ${treeSha}`, ...parent, `author ${by}`, `committer ${by}`, "", message];
    const commit = Buffer.from(lines.join("\n"));
    const commitId = objectIdOf("commit", commit);
    saveUnflushed("commit", commitId, commit);
    moveHead(commitId);
    return commitId;
  }

  /** The sizes of these contents, as far as they are there. */
  async function sizesOf(shas: readonly string[]): Promise<Map<string, number>> {
    if (loose) return loose.sizesOf(shas);
    const listed = shas.length > 0 ? await run(["cat-file", "--batch-check"], { input: shas.join("\n") }) : "";
    return new Map([...listed.matchAll(/^(\w+) blob (\d+)$/gm)].map(([, sha, size]) => [sha!, Number(size)]));
  }

  return {
    check,
    /** The content is in the repository after the next `flush` or `commit`. */
    async addBlob(sha: string, bytes: Uint8Array): Promise<void> {
      unsent.set(sha, bytes);
      unconfirmed.add(sha);
      if ((unsentBytes += bytes.length) > BATCH_BYTES) await flush();
    },
    isOnDisk: (sha: string) => !unconfirmed.has(sha),
    saveBlob,
    flush,

    /** Moves the head, unless it has this very tree. Answers with the roots' trees in their order. */
    async commit(message: string, roots: readonly TreeDelta[]) {
      const changeCount = roots.reduce((sum, { files }) => sum + files.size, 0);
      const isSmall = head && changeCount <= FEW && holdsJust(head, roots) && headOnDisk() === head.commitId;
      if (git && !isSmall) {
        head = await commitMany(head, message, roots);
      } else if (!head || !isSmall) {
        head = await commitFew(head, message, roots);
      } else if (changeCount > 0) head = await commitFew(head, message, roots);
      const { commitId, treeSha, rootTrees } = head;
      return { commitId, treeSha, trees: roots.map(({ rootId }) => rootTrees.get(rootId) ?? EMPTY_TREE) };
    },

    sizesOf,

    /** What the second tree has at its paths, and the first has not. Nothing when one of them is gone. */
    async replacementsBetween(one: string, other: string): Promise<(Replacement & { path: string })[]> {
      if (loose) {
        const [first, second] = [one, other].map(loose.treeAt);
        return second && (first || one === EMPTY_TREE) ? replacementsIn(first, second).map(named) : [];
      }
      const options = { gitDir: repoDir, maxOutputBytes: LONGEST_LISTING };
      const { stdoutBytes } = await git!.run(["diff-tree", "-r", "-z", "--no-renames", one, other], options);
      return [...stdoutBytes.toString("latin1").matchAll(REPLACEMENT)].map(([, former = "", sha = "", path = ""]) =>
        named({ path, sha, ...(/[^0]/.test(former) && { former }) }),
      );
    },

    /** On the disk. */
    async bytes(): Promise<number> {
      if (loose) return loose.bytes();
      const sizes = (await run(["count-objects", "-v"])).matchAll(/^size.*: (\d+)$/gm);
      return [...sizes].reduce((sum, [, kibibytes]) => sum + Number(kibibytes) * 1024, 0);
    },

    /** Besides these contents only the head's tree stays, in a commit without a past. */
    async keepOnly(shas: readonly string[]): Promise<void> {
      if (!head) return;
      const begun = Math.floor(Date.now() / 1000);
      if (loose) {
        const tree = loose.treeOf(head.commitId);
        if (!tree) return;
        head = { ...head, commitId: saveCommit(head.treeSha, "riziro-shadow: thinned") };
        return loose.removeAllBut([...shas, head.commitId], tree, begun * 1000);
      }
      const kept = await run(["mktree"], { input: shas.map((sha) => `100644 blob ${sha}\t${sha}\n`).join("") });
      await run(["update-ref", KEPT_REF, kept.trim()]);
      const commitId = (await run(["commit-tree", "-m", "riziro-shadow: thinned", head.treeSha])).trim();
      moveHead(commitId);
      head = { ...head, commitId };
      // Loose objects go first: on a disk that is nearly full, that makes the room for the new pack.
      await run(["prune", `--expire=${begun}`]);
      await run(["repack", "-a", "-d", "-q", "-n", "--window=0", "--no-write-bitmap-index"], { env: KEEP_MEMORY });
    },

    /** A place where contents lie until it is ended: in memory, and what finds no room there as files named by their ids. */
    openScratch() {
      const folder = join(tempDir, `restore-${randomUUID()}`);
      ensureFolder(folder);
      const fileOf = (sha: string) => join(folder, sha);
      const damaged = new Set<string>();
      const held = new Map<string, Buffer>();
      let room = HELD_BYTES;
      const asFiles = new Set<string>();
      const isThere = (sha: string) => held.has(sha) || asFiles.has(sha);
      function put(sha: string, bytes: Buffer): void {
        if (isThere(sha)) return;
        if (bytes.length <= room) {
          room -= bytes.length;
          held.set(sha, bytes);
        } else {
          writeFileSync(fileOf(sha), bytes, { mode: 0o600 });
          asFiles.add(sha);
        }
      }

      /** What is damaged or too much is left out. */
      async function holdSome(shas: readonly string[]): Promise<void> {
        let left = room;
        const sizes = await sizesOf(shas);
        const some = [...sizes].filter(([, size]) => (left -= size) >= 0).map(([sha]) => sha);
        if (some.length === 0) return;
        const options = { gitDir: repoDir, input: some.join("\n"), maxOutputBytes: 2 * HELD_BYTES };
        const { ok, stdoutBytes } = await git!.run(["cat-file", "--batch", "--buffer"], options);
        for (let at = 0, place = 0; ok && place < some.length; place++) {
          const [sha, size] = [some[place]!, sizes.get(some[place]!)!];
          const start = stdoutBytes.indexOf("\n", at) + 1;
          if (stdoutBytes.toString("latin1", at, start) !== `${sha} blob ${size}\n`) return;
          put(sha, stdoutBytes.subarray(start, start + size));
          at = start + size + 1;
        }
      }
      return {
        has: (sha: string) => !damaged.has(sha) && isThere(sha),
        /** Whether it could not be extracted. */
        isDamaged: (sha: string) => damaged.has(sha),
        read(sha: string): Buffer {
          if (damaged.has(sha)) throw new Error(DAMAGED);
          return held.get(sha) ?? readFileSync(fileOf(sha));
        },
        put(bytes: Buffer): string {
          const sha = blobIdOf(bytes);
          put(sha, bytes);
          return sha;
        },
        async extract(shas: readonly string[]): Promise<void> {
          const isMissing = (sha: string) => !damaged.has(sha) && !isThere(sha);
          const missing = [...new Set(shas)].filter(isMissing);
          if (missing.length === 0) return;
          if (loose) {
            for (const sha of missing) {
              const bytes = loose.readBlob(sha);
              if (bytes) put(sha, bytes);
              else damaged.add(sha);
            }
            return;
          }
          await holdSome(missing);
          const wanted = missing.filter(isMissing);
          if (wanted.length === 0) return;
          const place = { workTree: folder, indexFile: join(folder, `index-${randomUUID()}`) };
          const input = wanted.map((sha) => `100644 ${sha}\t${sha}\n`).join("");
          await run(["update-index", "--add", "--index-info"], { ...place, input });
          const failure = await run(["checkout-index", "--all"], place).then(
            () => undefined,
            (error: Error) => error,
          );
          for (const sha of wanted) if (existsSync(fileOf(sha))) asFiles.add(sha);
          if (!failure) return;
          // Git names the first content that it cannot read, and ends there.
          const bad = wanted.filter((sha) => failure.message.includes(sha));
          if (bad.length === 0) throw failure;
          for (const sha of bad) damaged.add(sha);
          await this.extract(wanted);
        },
        end: () => clear(folder),
      };
    },
  };
}

const headOf = (commitId: string, tree: Tree): Head => ({
  commitId,
  treeSha: idOf(tree),
  rootTrees: treesIn(tree, "roots"),
  tree,
});

/** Whether these are its roots, and as they were before the changes. */
function holdsJust({ rootTrees }: Head, roots: readonly TreeDelta[]): boolean {
  const isHeld = ({ rootId, treeSha }: TreeDelta) => (rootTrees.get(rootId) ?? EMPTY_TREE) === treeSha;
  return roots.every(isHeld) && [...rootTrees.keys()].every((known) => roots.some(({ rootId }) => rootId === known));
}

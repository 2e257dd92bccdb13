/**
 * What the store does where no git is installed: each object lies in a file of its own, as git makes them. One that is
 * installed later goes on with the same repository.
 */
import {
  closeSync,
  existsSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { constants, inflateSync } from "node:zlib";
import { errorCode } from "../files";
import type { Tree } from "./trees";

/** A header is shorter. */
const HEAD_BYTES = 128;

export type LooseObjects = ReturnType<typeof createLooseObjects>;

export function createLooseObjects(repoDir: string) {
  const objectsDir = join(repoDir, "objects");
  const fileOf = (sha: string) => join(objectsDir, sha.slice(0, 2), sha.slice(2));

  /** Undefined when it is not there, or no such object. */
  function read(sha: string, kind: string): Buffer | undefined {
    try {
      const content = inflateSync(readFileSync(fileOf(sha)));
      const end = content.indexOf(0);
      return content.toString("latin1", 0, end).startsWith(`${kind} `) ? content.subarray(end + 1) : undefined;
    } catch (error) {
      if (errorCode(error) === "ENOENT" || errorCode(error)?.startsWith("Z_")) return undefined;
      throw error;
    }
  }

  /** Undefined when a part of it is missing. */
  function treeAt(sha: string): Tree | undefined {
    const bytes = read(sha, "tree");
    if (!bytes) return undefined;
    const tree: Tree = { id: sha, inside: new Map() };
    for (let start = 0; start < bytes.length;) {
      const end = bytes.indexOf(0, start);
      const [mode = "", ...name] = bytes.toString("latin1", start, end).split(" ");
      const id = bytes.toString("hex", end + 1, end + 21);
      const entry = mode === "40000" ? treeAt(id) : { id, mode };
      if (!entry) return undefined;
      tree.inside.set(name.join(" "), entry);
      start = end + 21;
    }
    return tree;
  }

  /** Undefined when it is not there, or damaged from its start. */
  function sizeOf(sha: string): number | undefined {
    if (!existsSync(fileOf(sha))) return undefined;
    const file = openSync(fileOf(sha), "r");
    try {
      const start = Buffer.alloc(HEAD_BYTES);
      const length = readSync(file, start);
      const head = inflateSync(start.subarray(0, length), { finishFlush: constants.Z_SYNC_FLUSH });
      const size = /^blob (\d+)\0/.exec(head.toString("latin1"))?.[1];
      return size === undefined ? undefined : Number(size);
    } catch (error) {
      if (errorCode(error)?.startsWith("Z_")) return undefined;
      throw error;
    } finally {
      closeSync(file);
    }
  }

  function files(): { sha: string; path: string }[] {
    return readdirSync(objectsDir).flatMap((folder) =>
      folder.length === 2
        ? readdirSync(join(objectsDir, folder)).map((name) => ({
            sha: folder + name,
            path: join(objectsDir, folder, name),
          }))
        : [],
    );
  }

  function idsIn({ id, inside }: Tree): string[] {
    return [id ?? [], ...[...inside.values()].map((entry) => ("inside" in entry ? idsIn(entry) : entry.id))].flat();
  }

  return {
    readBlob: (sha: string) => read(sha, "blob"),
    treeAt,
    treeOf(commitId: string): Tree | undefined {
      const [, sha] = /^tree (\w+)/.exec(read(commitId, "commit")?.toString("latin1", 0, 50) ?? "") ?? [];
      return sha ? treeAt(sha) : undefined;
    },
    sizesOf: (shas: readonly string[]) =>
      new Map(shas.flatMap((sha) => (sizeOf(sha) === undefined ? [] : [[sha, sizeOf(sha)!] as const]))),
    bytes: () => files().reduce((sum, { path }) => sum + statSync(path).size, 0),
    /** Fresh ones stay: a look that goes on has just stored them. */
    removeAllBut(shas: readonly string[], tree: Tree, before: number): void {
      const kept = new Set([...shas, ...idsIn(tree)]);
      for (const { sha, path } of files()) if (!kept.has(sha) && statSync(path).mtimeMs < before) rmSync(path);
    },
    /** As "git init --bare" does. */
    initialize(): void {
      for (const name of ["objects/info", "objects/pack", "refs/heads"])
        mkdirSync(join(repoDir, name), { recursive: true });
      writeFileSync(join(repoDir, "HEAD"), "ref: refs/heads/main\n");
      writeFileSync(
        join(repoDir, "config"),
        "[core]\n\trepositoryformatversion = 0\n\tfilemode = true\n\tbare = true\n",
      );
    },
  };
}

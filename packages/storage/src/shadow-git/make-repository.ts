/** Makes the bare repository, and makes it anew where a power cut has damaged it: what is whole stays. */
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { inflateSync } from "node:zlib";
import { ensureFolder } from "../files";
import type { Git } from "../git";
import type { LooseObjects } from "./loose-objects";

/** Comes last: what has it is complete. */
const MARKER = "riziro-shadow-repo.json";

export const isMade = (repoDir: string): boolean => existsSync(join(repoDir, MARKER));

export async function makeRepository(maker: Git | LooseObjects, repoDir: string): Promise<void> {
  ensureFolder(repoDir);
  for (const name of [MARKER, "config", "config.lock", "HEAD", "HEAD.lock"])
    rmSync(join(repoDir, name), { force: true });
  if ("initialize" in maker) maker.initialize();
  else {
    const env = { GIT_DEFAULT_HASH: "sha1", GIT_DEFAULT_REF_FORMAT: "files" };
    const made = await maker.run(["init", "--bare", "--quiet", "--template=", repoDir], { env });
    if (!made.ok) throw new Error(`初始化 Shadow Git 仓库失败：${made.stderr.trim()}`);
  }
  const settings = {
    core: [
      "autocrlf = false",
      "safecrlf = false",
      "compression = 1",
      "fsync = objects",
      "fsyncMethod = batch",
      // These trees are never checked out, and must be able to hold any name that the disk has.
      "ignorecase = false",
      "protectNTFS = false",
      "protectHFS = false",
    ],
    // The versions between a turn's tool calls are in no commit.
    gc: ["auto = 0", "pruneExpire = never"],
  };
  const lines = Object.entries(settings).map(([section, values]) => `[${section}]\n\t${values.join("\n\t")}\n`);
  writeFileSync(join(repoDir, "config"), lines.join(""), { flag: "a" });
  for (const entry of readdirSync(join(repoDir, "objects"), { recursive: true, withFileTypes: true })) {
    if (entry.isFile() && !isWhole(entry.parentPath, entry.name)) rmSync(join(entry.parentPath, entry.name));
  }
  mkdirSync(join(repoDir, "refs", "workspaces"), { recursive: true });
  writeFileSync(join(repoDir, MARKER), JSON.stringify({ schemaVersion: 1, createdAt: Date.now() }));
}

/** A power cut can leave an object's file empty, or on Windows full of zeros, and nobody would write that content again. */
function isWhole(folder: string, name: string): boolean {
  const path = join(folder, name);
  const start = basename(folder);
  // Packs, which git itself writes safely.
  if (start.length !== 2) return statSync(path).size > 0;
  try {
    const content = inflateSync(readFileSync(path));
    return createHash("sha1").update(content).digest("hex") === start + name;
  } catch {
    return false;
  }
}

/** A checkpoint is whole once its manifest is there: beside the repository for git's, inside its folder for a copy. */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile, errorCode } from "@riziro/session-store/files";
import { z } from "zod";

const isSafePath = (path: string) =>
  !/^[a-z]:[\\/]/i.test(path) && path.split(/[\\/]+/).every((step) => !["", ".", ".."].includes(step));

const common = {
  /** The real path of the folder that it was taken from. */
  cwd: z.string(),
  files: z.array(z.string().refine(isSafePath)),
  skipped: z.array(z.object({ path: z.string(), kind: z.enum(["file", "dir"]), reason: z.string() })),
  partial: z.boolean(),
  bytes: z.number(),
  limits: z.object({ maxFileBytes: z.number(), maxTotalBytes: z.number() }),
};
const objectId = z.string().regex(/^[\da-f]{40,64}$/);
const gitManifest = z.object({
  version: z.literal(3),
  engine: z.literal("git"),
  treeSha: objectId,
  commitSha: objectId,
  ref: z.string(),
  dir: z.string(),
  ...common,
  repoBytes: z.number(),
  createdAt: z.number(),
});
const copyManifest = z.object({ version: z.literal(2), engine: z.undefined().optional(), ...common });
const gitOutline = gitManifest.omit({ files: true });
const copyOutline = copyManifest.omit({ files: true });

export type CheckpointOutline = z.infer<typeof gitOutline | typeof copyOutline>;
export type GitCheckpoint = z.infer<typeof gitManifest>;
export type Checkpoint = GitCheckpoint | z.infer<typeof copyManifest>;

/** With ".json" it is git's, and without a copy's folder. */
export const isCheckpointName = (name: string) => /^\d+-[\da-z]+(\.json)?$/.test(name);

/** A working file may have this name too: the manifest takes its place in the copy, so it is left out there. */
export const COPY_MANIFEST = ".manifest.json";

const isOfGit = (path: string) => path.endsWith(".json");
const fileOf = (path: string) => (isOfGit(path) ? path : join(path, COPY_MANIFEST));

export const writeManifest = (path: string, checkpoint: Checkpoint) =>
  atomicWriteFile(fileOf(path), JSON.stringify(checkpoint));

export const loadCheckpoint = (path: string) => load<Checkpoint>(path, isOfGit(path) ? gitManifest : copyManifest);

/** Without its list of files, which is most of the cost of reading it. */
export const loadOutline = (path: string) => load<CheckpointOutline>(path, isOfGit(path) ? gitOutline : copyOutline);

async function load<Value>(path: string, form: z.ZodType<Value>): Promise<Value> {
  try {
    return form.parse(JSON.parse(await readFile(fileOf(path), "utf8")));
  } catch (cause) {
    const isMissing = errorCode(cause) === "ENOENT";
    throw new Error(isMissing ? "Pi 文件检查点清单不存在，无法恢复" : "Pi 文件检查点清单无效", { cause });
  }
}

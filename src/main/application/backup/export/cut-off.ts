/**
 * A package is written beside the file that the person has chosen, and may be as large as all their work. Where that is
 * stands in the root meanwhile, so that the next start removes what is left of an export that was cut off.
 */
import { randomUUID } from "node:crypto";
import { readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { removeUnfinishedArchives } from "@riziro/storage/archives";
import { atomicWriteFile } from "@riziro/storage/files";

const NOTE = "riziro-export-";

export async function withNote<Result>(importsDir: string, outputPath: string, work: () => Promise<Result>) {
  const note = join(importsDir, `${NOTE}${randomUUID()}`);
  await atomicWriteFile(note, outputPath);
  return work().finally(() => rm(note, { force: true }));
}

export async function removeCutOffExports(importsDir: string): Promise<void> {
  const names = await readdir(importsDir).catch((): string[] => []);
  for (const name of names.filter((each) => each.startsWith(NOTE))) {
    const note = join(importsDir, name);
    await removeUnfinishedArchives(await readFile(note, "utf8"));
    await rm(note);
  }
}

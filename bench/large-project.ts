/*
 * Builds a temporary git repository of 20,000 committed files, lends it to the given work and
 * removes it afterwards, even after a failure. The files are written first, since git runs inside
 * the folder that this creates.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";

interface LargeProject {
  folder: string;
  /** Beside it, for whatever the measurement needs. */
  home: string;
  git(...args: string[]): void;
}

/**
 * Since 1,000 is a multiple of 40, each m folder lies in one p folder: index 1234 gives p34/m234,
 * as does 234. That makes 1,000 folders of 20 files.
 */
export const fileOf = (index: number) => `packages/p${index % 40}/src/m${index % 1000}/file-${index}.ts`;

/** A repository with 20,000 committed files in 1,000 folders. */
export async function withLargeProject<Result>(work: (project: LargeProject) => Promise<Result>): Promise<Result> {
  const home = mkdtempSync(path.join(tmpdir(), "riziro-large-"));
  const folder = path.join(home, "project");
  // With HOME in the temporary folder, the user's own git settings have no effect.
  const env = { PATH: process.env["PATH"], HOME: home };
  const git = (...args: string[]) => void execFileSync("git", args, { cwd: folder, env, maxBuffer: 1e8 });
  try {
    for (let index = 0; index < 20_000; index++) {
      const file = path.join(folder, fileOf(index));
      // The first 1,000 indexes already name every folder.
      if (index < 1000) mkdirSync(path.dirname(file), { recursive: true });
      writeFileSync(file, `export const value${index} = ${index};\n`.repeat(60));
    }
    git("init", "--quiet");
    git("add", ".");
    git(
      "-c",
      "user.name=Bench",
      "-c",
      "user.email=bench@localhost",
      "-c",
      "gc.auto=0",
      "commit",
      "--quiet",
      "-m",
      "all",
    );
    // Awaited here, or the folder would be removed while the work still runs.
    return await work({ folder, home, git });
  } finally {
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  }
}

/**
 * Kills captures and restores. Afterwards every file is its old or its new self, the next start knows what was left
 * unfinished, and doing it again ends with the files exactly as they were before the turn.
 */
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, sep } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { findProgram } from "@riziro/desktop/processes";
import { buildSync } from "esbuild";
import { hostBundle } from "../build/bundles.mjs";
import { createRandom, type Random } from "../testing/random";
import { TortureFailure } from "./torture";

/**
 * A name without an entry stands for a file that does not exist, so comparing two undefined values
 * means that both sides lack it.
 */
type Files = Record<string, { text: string; mode: number } | undefined>;

/** Windows gives every file the same rights. */
const MODES = process.platform === "win32" ? [0o666] : [0o600, 0o755];
/**
 * The whole world of this test: files are made, removed and compared under these names. No name is
 * the folder of another one, so any selection of them can exist together.
 */
const NAMES = ["a.txt", "b.sh", "文档/c.md", "文档/深/d.bin", "e", "f/g"];

export async function tortureWayBack({ seed, seconds }: { seed: number; seconds: number }) {
  const random = createRandom(seed);
  const folder = mkdtempSync(join(tmpdir(), "riziro-way-back-"));
  const project = join(folder, "project");
  const program = join(folder, "program.mjs");
  const report = { rounds: 0, cutCaptures: 0, cutRestores: 0 };
  buildSync({ ...hostBundle({ entry: "tools/torture/way-back-program.ts" }), outfile: program });
  mkdirSync(project);

  function fail(problem: string): never {
    throw new TortureFailure(`种子 ${seed}，第 ${report.rounds + 1} 轮：${problem}`);
  }

  // Without afterCalls the life must end well, and a code other than zero is a failure. With it,
  // even with 0, any end is accepted. The output is parsed in both cases, because the program
  // prints before its death can come.
  async function live(what: "capture" | "restore", afterCalls?: number) {
    const args = [
      program,
      folder,
      what,
      findProgram("git")!,
      ...(afterCalls === undefined ? [] : [String(afterCalls)]),
    ];
    const child = spawn(process.execPath, args, { env: { HOME: folder } });
    const said = { stdout: "", stderr: "" };
    for (const name of ["stdout", "stderr"] as const) child[name].on("data", (data) => (said[name] += String(data)));
    const [code] = (await once(child, "close")) as [number | null];
    // On Windows whoever is killed also ends with a code.
    if (code && afterCalls === undefined) fail(`无法继续\n${said.stderr}`);
    return JSON.parse(said.stdout) as { restore: boolean; captures: number };
  }

  /** A capture dies at some moment, and the next one must be whole. */
  async function capture(files: Files): Promise<void> {
    lay(project, files);
    // Between 0 and 11 changes are made before the death. A capture that needs fewer simply
    // finishes.
    await live("capture", random.below(12));
    // The second life reports what the first left unfinished, so a number above zero proves that
    // the first was cut.
    if ((await live("capture")).captures > 0) report.cutCaptures++;
    if (!isDeepStrictEqual(filesIn(project), files)) fail("采集改动了文件");
  }

  try {
    for (const endsAt = Date.now() + seconds * 1000; report.rounds === 0 || Date.now() < endsAt; report.rounds++) {
      const [before, after] = [someFiles(random), someFiles(random)];
      // Both states are captured, the older one first. The project then holds the newer files, and
      // the repository has seen the contents that turn.json refers to by hash.
      await capture(before);
      await capture(after);
      writeFileSync(join(folder, "turn.json"), JSON.stringify(turnBetween(project, before, after)));

      // Gives 15 to 59 changes. The program captures before it restores, so some of them are used
      // up before the first file is put back.
      await live("restore", 15 + random.below(45));
      const found = filesIn(project);
      const is = (self: Files) => (name: string) => isDeepStrictEqual(found[name], self[name]);
      // Each file is judged alone, by text and rights together. A mix of old and new files is
      // allowed here, but not one file that matches neither side.
      const torn = NAMES.find((name) => !is(before)(name) && !is(after)(name));
      if (torn) fail(`${torn} 既不是旧的也不是新的`);

      // This life settles the interrupted restore, reports it, and then restores once more. If it
      // reports nothing, the files found before it must be all old or all new, since a mixture
      // would mean that the interruption went unnoticed.
      const isTold = (await live("restore")).restore;
      if (isTold) report.cutRestores++;
      else if (!NAMES.every(is(before)) && !NAMES.every(is(after))) fail("回退做到一半，下次启动却不知道");
      if (!isDeepStrictEqual(filesIn(project), before)) fail("再次回退后，文件与该轮之前不同");
    }
    return report;
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

function someFiles(random: Random): Files {
  // NUL, CR and LF are in the text so that any conversion of line ends or treatment as plain text
  // would show. Zero repetitions give an empty file, which is different from no file.
  const some = () => ({
    text: `${random.below(1e9)}\0\r\n`.repeat(random.below(3000)),
    mode: random.pick(MODES),
  });
  // Each name is left out about once in four, so between two states files appear, vanish and
  // change.
  return Object.fromEntries(NAMES.filter(() => !random.onceIn(4)).map((name) => [name, some()]));
}

/**
 * Files that the new state lacks are removed. Their empty folders stay behind, which filesIn does
 * not notice because it lists files only.
 */
function lay(project: string, files: Files): void {
  for (const name of NAMES) {
    const path = join(project, name);
    rmSync(path, { force: true });
    if (!files[name]) continue;
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, files[name].text);
    // Set separately, because the rights of a newly written file depend on the umask.
    chmodSync(path, files[name].mode);
  }
}

function filesIn(project: string): Files {
  const files: Files = {};
  for (const place of readdirSync(project, { recursive: true, encoding: "utf8" })) {
    // Windows separates with backslashes, and the names must match those in NAMES.
    const [name, stats] = [place.replaceAll(sep, "/"), statSync(join(project, place))];
    // The mask drops the file type: 0o100755 becomes 0o755, the form in which MODES is written.
    if (stats.isFile()) files[name] = { text: readFileSync(join(project, name), "utf8"), mode: stats.mode & 0o777 };
  }
  return files;
}

function turnBetween(rootPath: string, before: Files, after: Files) {
  // Git's id for a file's content: SHA-1 over "blob", the length in bytes, a NUL and the content.
  // For "12\0\r\n" that begins with "blob 5". text.length counts characters, which equals bytes
  // only because someFiles writes plain ASCII; other characters would need the byte length.
  const idOf = (text: string) => createHash("sha1").update(`blob ${text.length}\0${text}`).digest("hex");
  const versionOf = (file: Files[string]) => (file ? { sha: idOf(file.text), mode: file.mode } : null);
  // A name that neither state has is no change and is left out. If one side is missing, its
  // version is null, which tells the restore that the file was created or deleted in the turn.
  const changes = NAMES.filter((path) => before[path] ?? after[path]).map((path) => ({
    rootId: "w",
    path,
    attribution: "confirmed",
    steps: [{ before: versionOf(before[path]), after: versionOf(after[path]) }],
  }));
  return {
    sessionId: "s",
    turnId: "t",
    startedAt: 0,
    roots: [{ rootId: "w", rootPath }],
    changes,
    unchangedEvidence: [],
  };
}

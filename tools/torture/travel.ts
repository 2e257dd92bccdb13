/**
 * Kills whole hosts while a person's work is packed or taken in, and fills their disk. An export leaves the old package
 * or a new one, an import goes on at the next start, and in the end everything is there, once.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { copyFileSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { buildSync } from "esbuild";
import { hostBundle } from "../build/bundles.mjs";
import { projectFolder } from "../setup/project.mjs";
import { copyFolder } from "../testing/copy-folder";
import { createRandom } from "../testing/random";
import { createSmallDisk } from "./small-disk";
import { TortureFailure } from "./torture";

/**
 * Upper bounds for the number of changes before a death. A life that makes fewer changes than were
 * drawn ends by itself, and the round then checks a whole run.
 */
const MOST_CALLS = { export: 60, import: 700 };
/**
 * Has to stay below the number of changes that an import makes, or the first round would not cut
 * its import and the test would count none.
 */
const SURE_CALLS = 200;

/**
 * Names only the field that is read here. At run time the object holds the whole printed state,
 * and isDeepStrictEqual compares all of it.
 */
interface Life {
  problem?: string;
}

export async function tortureTravel({ seed, seconds }: { seed: number; seconds: number }) {
  const random = createRandom(seed);
  const disk = createSmallDisk(300);
  const at = (...names: string[]) => join(disk.folder, ...names);
  // The program's libraries are found from where it lies.
  const program = join(projectFolder, `dist/torture/travel-${process.pid}.js`);
  const report = { rounds: 0, cutExports: 0, cutImports: 0, refusals: 0 };
  buildSync({ ...hostBundle({ entry: "tools/torture/travel-program.ts" }), outfile: program, sourcemap: false });

  function fail(problem: string, detail: unknown = ""): never {
    throw new TortureFailure(`种子 ${seed}，第 ${report.rounds + 1} 轮：${problem}\n${JSON.stringify(detail)}`);
  }

  /** What is there in the end; nothing when it was killed. */
  async function live(home: string, what: string, path = "", fault?: string): Promise<Life | undefined> {
    mkdirSync(at(home), { recursive: true });
    const args = [program, at(home, "root"), what, path, ...(fault ? [fault] : [])];
    // The environment is replaced, not extended: the host gets this HOME and no other variable of
    // the process that runs the torture.
    const child = spawn(process.execPath, args, { env: { HOME: at(home) }, stdio: ["ignore", "pipe", "pipe"] });
    const said = { stdout: "", stderr: "" };
    for (const name of ["stdout", "stderr"] as const) child[name].on("data", (data) => (said[name] += String(data)));
    // "close" comes after both streams have ended, so the output is complete. A process that a
    // signal killed has the code null, which passes the next line and ends as undefined.
    const [code] = (await once(child, "close")) as [number | null];
    if (code) fail(`${what} 无法继续`, said.stderr);
    return said.stdout ? (JSON.parse(said.stdout) as Life) : undefined;
  }
  const someFault = (mostCalls: number) =>
    disk.isMounted && random.onceIn(3) ? `full:${random.below(400_000)}` : `${random.below(mostCalls)}`;

  try {
    const [packed, other] = [at("mine.riziro-backup"), at("other.riziro-backup")];
    await live("old", "fill");
    await live("old", "export", packed);
    // The measure for all rounds: what an import that nobody disturbs leaves on a new computer.
    const whole = (await live("new", "import", packed))!;
    rmSync(at("new"), { recursive: true });
    await live("new", "look");
    // A home that was started once and holds nothing of the person. The rounds copy it, so none of
    // them inherits files from an earlier one.
    copyFolder(at("new"), at("empty"));

    // The first round runs whatever the time says, so zero seconds still give one full round.
    for (const endsAt = Date.now() + seconds * 1000; report.rounds === 0 || Date.now() < endsAt; report.rounds++) {
      // The target already holds a good package. An export that dies must leave this one or a
      // complete new one, and the imports below show whether it did.
      copyFileSync(packed, other);
      const packing = await live("old", "export", other, someFault(MOST_CALLS.export));
      if (!packing) {
        report.cutExports++;
        // The next start has to clear away what the killed export left, so the search for
        // unfinished files comes after it.
        await live("old", "look");
        const left = readdirSync(disk.folder).filter((name) => name.includes(".tmp-"));
        if (left.length > 0) fail("导出中断后留下了没有写完的文件", left);
      }

      rmSync(at("new"), { recursive: true, force: true });
      copyFolder(at("empty"), at("new"));
      // The first one surely dies on its way.
      const fault = report.rounds === 0 ? `${random.below(SURE_CALLS)}` : someFault(MOST_CALLS.import);
      const taking = await live("new", "import", other, fault);
      if (!taking) report.cutImports++;
      // Counts a round once, even when both the export and the import were refused.
      if (packing?.problem ?? taking?.problem) report.refusals++;
      // Whether the first import was cut, refused or finished, the package is now imported again
      // without a fault. The result must equal a single import, so this catches lost things as
      // well as doubled ones.
      const again = await live("new", "import", other);
      if (!isDeepStrictEqual(again, whole)) fail(`导入中断 (${fault}) 后再次导入，内容与完整导入不同`, [again, whole]);
      // The package holds one project, so two imports must still end in one folder.
      const left = readdirSync(at("new", "Riziro-Projects"));
      if (left.length !== 1) fail(`导入中断 (${fault}) 后留下了多余的项目文件夹`, left);
    }
    return report;
  } finally {
    disk.remove();
    rmSync(program, { force: true });
  }
}

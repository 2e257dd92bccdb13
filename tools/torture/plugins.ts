/**
 * Kills the host before each single change that it makes to the disk while a plugin is installed, updated and removed.
 * Afterwards there is one of the two versions or none, whole, which may do nothing that nobody has allowed.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildSync } from "esbuild";
import { hostBundle } from "../build/bundles.mjs";
import { copyFolder } from "../testing/copy-folder";
import { projectFolder } from "../setup/project.mjs";
import { TortureFailure } from "./torture";

interface Life {
  found: { version: string; may: string[]; asks?: string }[];
  folders: string[];
  data: string[];
}

const ALLOWED = ["pluginStorage", "context.read"];

/** What a person may find when each of these was cut off, by its version and why it asks. */
const outcomes = {
  install: ["", "1.0.0 new"],
  update: ["1.0.0 ", "2.0.0 more", "2.0.0 changed"],
  remove: ["1.0.0 ", "1.0.0 new", ""],
};

/** With a `step` it passes over most of these moments. */
export function torturePlugins(step = 1): { deaths: number } {
  const folder = mkdtempSync(join(tmpdir(), "riziro-torture-"));
  const program = join(projectFolder, `dist/torture/plugins-${process.pid}.js`);
  buildSync({ ...hostBundle({ entry: "tools/torture/plugins-program.ts" }), outfile: program, sourcemap: false });

  /** Nothing when it was killed. */
  function live(root: string, what: string, deathAfter?: number): Life | undefined {
    const args = [program, join(folder, root), what, ...(deathAfter === undefined ? [] : [`${deathAfter}`])];
    try {
      return JSON.parse(execFileSync(process.execPath, args, { encoding: "utf8", stdio: "pipe" })) as Life;
    } catch (error) {
      // On Windows whoever is killed ends with a code, as after any other fault.
      const wasKilled = (error as { signal?: string }).signal === "SIGKILL" || process.platform === "win32";
      if (wasKilled && deathAfter !== undefined) return undefined;
      throw error;
    }
  }
  const copy = (from: string, to: string) => {
    rmSync(join(folder, to), { recursive: true, force: true });
    copyFolder(join(folder, from), join(folder, to));
  };

  let deaths = 0;
  try {
    live("empty", "look");
    live("allowed", "install");
    live("allowed", "allow");
    for (const [what, expected] of Object.entries(outcomes)) {
      for (let deathAfter = 1 % step; ; deathAfter += step) {
        copy(what === "install" ? "empty" : "allowed", "now");
        const isAlive = live("now", what, deathAfter) !== undefined;
        const { found, folders, data } = live("now", "look")!;
        const seen = found.map(({ version, asks = "" }) => `${version} ${asks}`).join();
        const isTooMuch = found.some(({ may }) => may.some((permission) => !ALLOWED.includes(permission)));
        const hasLost = what !== "install" && data.length !== 1;
        if (!expected.includes(seen) || isTooMuch || hasLost || folders.length !== found.length) {
          const state = JSON.stringify({ found, folders, data });
          throw new TortureFailure(`插件 ${what} 在第 ${deathAfter} 次写入前终止后：${state}`);
        }
        // Whoever has no plugin any more has allowed nothing either.
        if (what === "remove" && found.length === 0 && live("now", "install")!.found[0]?.asks !== "new") {
          throw new TortureFailure(`卸载在第 ${deathAfter} 次写入前终止后，重新安装的插件仍有授权`);
        }
        if (isAlive) break;
        deaths++;
      }
    }
    return { deaths };
  } finally {
    rmSync(folder, { recursive: true, force: true });
    rmSync(program, { force: true });
  }
}

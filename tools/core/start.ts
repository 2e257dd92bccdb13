import { spawn } from "node:child_process";
import { mkdirSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";
import { createInterface } from "node:readline";
import { build } from "esbuild";
import { hostBundle } from "../build/bundles.mjs";
import { projectFolder } from "../setup/project.mjs";
import type { CoreOptions } from ".";

export interface CoreProcess {
  url: string;
  /** As a machine that loses its power. */
  kill(): Promise<void>;
  /** The Core answers nothing until it goes on, and its lines stay open. */
  freeze(): void;
  goOn(): void;
  stop(): Promise<void>;
}

let program: Promise<string> | undefined;

/** Beside the built host, whose shipped files it uses. */
async function buildCore(): Promise<string> {
  const program = path.join(projectFolder, "dist/core/program.js");
  // Others may be starting the program: it changes from one whole file to the next.
  const outputFile = `dist/core/program-${process.pid}.js`;
  await build({ ...hostBundle({ entry: "tools/core/program.ts", outputFile }), sourcemap: false });
  renameSync(path.join(projectFolder, outputFile), program);
  return program;
}

/** What a desktop brings to other hosts: here it only leads to the Core of this project. */
export async function writeArtifacts(folder: string): Promise<void> {
  program ??= buildCore();
  mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(folder, "riziro-core"), `#!/bin/sh\nexec ${process.execPath} "$@"\n`, { mode: 0o755 });
  writeFileSync(path.join(folder, "core.js"), `import(${JSON.stringify(await program)});\n`);
}

/** Starts a Core with a home of its own, in which `files` lie before. The built host must be there. */
export async function startCoreProcess(
  home: string,
  options: Omit<CoreOptions, "root">,
  files: Readonly<Record<string, string>> = {},
  environment: Readonly<Record<string, string>> = {},
): Promise<CoreProcess> {
  program ??= buildCore();
  const root = path.join(home, ".riziro");
  mkdirSync(root, { recursive: true });
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(home, name)), { recursive: true });
    writeFileSync(path.join(home, name), content);
  }
  const { RIZIRO_CONFIG_DIR: _, ...surroundings } = process.env;
  const core = spawn(process.execPath, [await program], {
    cwd: projectFolder,
    env: { ...surroundings, ...environment, HOME: home, CORE_OPTIONS: JSON.stringify({ ...options, root }) },
    stdio: ["ignore", "pipe", "inherit"],
  });
  const ended = new Promise<void>((resolve) => core.once("exit", () => resolve()));
  const url = await new Promise<string>((resolve, reject) => {
    createInterface(core.stdout).on("line", (line) => line.startsWith("CORE ") && resolve(line.slice(5)));
    void ended.then(() => reject(new Error("The Core has ended before it could be reached")));
  });
  const end = (signal: NodeJS.Signals) => () => {
    core.kill(signal);
    // A frozen one does not hear it.
    core.kill("SIGCONT");
    return ended;
  };
  return {
    url,
    kill: end("SIGKILL"),
    stop: end("SIGTERM"),
    freeze: () => void core.kill("SIGSTOP"),
    goOn: () => void core.kill("SIGCONT"),
  };
}

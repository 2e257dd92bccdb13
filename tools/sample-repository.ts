/** Repositories for tests and measurements, made without anything of the configuration of whoever runs them. */
import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

const settings = [
  "user.name=Test",
  "user.email=test@localhost",
  "protocol.file.allow=always",
  "init.defaultBranch=main",
];

export const gitIn = (cwd: string, ...args: string[]): string =>
  execFileSync("git", [...settings.flatMap((setting) => ["-c", setting]), ...args], {
    cwd,
    env: { PATH: process.env.PATH, HOME: cwd, GIT_CONFIG_GLOBAL: "/dev/null", GIT_CONFIG_NOSYSTEM: "1" },
    encoding: "utf8",
    stdio: "pipe",
    maxBuffer: Infinity,
  });

export function writeFiles(folder: string, files: Record<string, string | Uint8Array>): void {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
}

/** Makes the folder a repository if it is none. */
export function commitFiles(folder: string, files: Record<string, string | Uint8Array>): void {
  writeFiles(folder, files);
  gitIn(folder, "init", "--quiet");
  gitIn(folder, "add", "--all");
  gitIn(folder, "commit", "--quiet", "--message", "files");
}

/** As `git submodule add` does. Where git came without its scripts, it has no such command. */
export function addSubmodule(folder: string, name: string, source: string): void {
  const modules = join(folder, ".git/modules");
  mkdirSync(modules, { recursive: true });
  gitIn(folder, "clone", "--quiet", `--separate-git-dir=${join(modules, name)}`, source, name);
  for (const [key, value] of Object.entries({ path: name, url: source }))
    gitIn(folder, "config", "--file", ".gitmodules", `submodule.${name}.${key}`, value);
  gitIn(folder, "add", name, ".gitmodules");
}

/*
 * Finds Node.js, Git and Bun, and believes in a program only once it has answered `--version`.
 * Node.js and Git share one detector, which goes from the machine's own lookup over the usual
 * install places to the person's shell and stops at the first path it gets. Bun has a shorter
 * search of its own. Everything is read through `Machine`, so a recorded one can take its place,
 * and the Windows folder and registry helpers also serve the search for bash.
 */
import { posix, win32 } from "node:path";
import type { RuntimeStatus, RuntimeToolStatus } from "@riziro/shared/messages";
import { outputOf, type Machine } from "./machine";

const X86_PROGRAMS = "C:\\Program Files (x86)";
const CHOCOLATEY = "C:\\ProgramData\\chocolatey\\bin";

export const unavailable = (error: string | null, path: string | null = null): RuntimeToolStatus => ({
  available: false,
  version: null,
  path,
  error,
});

/** The files in each of the folders that are known. */
export function filesIn(folders: readonly (string | undefined)[], ...files: string[]): string[] {
  // An unset folder gives no candidates at all, so callers can pass variables that may be missing.
  // The win32 join also turns the forward slashes used below into backslashes.
  return folders.flatMap((folder) => (folder ? files.map((file) => win32.join(folder, file)) : []));
}

export function windowsFolders({ env }: Machine) {
  return {
    scoop: env["SCOOP"],
    localScoop: env["LOCALAPPDATA"] && win32.join(env["LOCALAPPDATA"], "scoop"),
    programs: [env["ProgramFiles"] ?? "C:\\Program Files", X86_PROGRAMS],
  };
}

/** Where the installer of a program has put it, for everybody or for this user alone. */
export function installFolderOf(machine: Machine, product: "GitForWindows" | "Node.js"): string | undefined {
  const read = (hive: string) => machine.registryText(`${hive}\\SOFTWARE\\${product}`, "InstallPath");
  // The entry for the whole machine wins; the user's own is read only where that one is missing.
  return read("HKLM") ?? read("HKCU");
}

export async function versionOf(machine: Machine, program: string): Promise<string | undefined> {
  // Takes the first number of two or three parts: "git version 2.47.1.windows.2" gives "2.47.1"
  // and "v22.13.1" gives "22.13.1". A program that writes nothing yields undefined, which callers
  // treat as one that does not run.
  return /\d+\.\d+(?:\.\d+)?/.exec((await outputOf(machine, program, ["--version"])) ?? "")?.[0];
}

function usualPlacesOfNode(machine: Machine): string[] {
  if (machine.platform === "darwin") {
    const managed = [
      ".local/share/mise/shims",
      ".local/share/mise/installs/node/latest/bin",
      ".volta/bin",
      ".asdf/shims",
      ".nvm/current/bin",
    ];
    return [
      "/opt/homebrew/bin/node",
      "/usr/local/bin/node",
      ...managed.map((folder) => posix.join(machine.home, folder, "node")),
    ];
  }
  if (machine.platform !== "win32") return [];
  const { scoop, localScoop, programs } = windowsFolders(machine);
  const apps = ["apps/nodejs/current/node.exe", "apps/nodejs-lts/current/node.exe"];
  // The order matters, since the detector takes the first of these files that exists: what the
  // installer registered goes before Scoop, Chocolatey and the default folders.
  return [
    ...filesIn([installFolderOf(machine, "Node.js")], "node.exe"),
    ...filesIn([scoop], ...apps, "shims/node.exe"),
    ...filesIn([localScoop], ...apps),
    ...filesIn([CHOCOLATEY], "node.exe"),
    ...filesIn(programs, "nodejs/node.exe"),
  ];
}

function usualPlacesOfGit(machine: Machine): string[] {
  // Elsewhere Git is left to the machine's lookup and the person's shell.
  if (machine.platform !== "win32") return [];
  const { scoop, localScoop, programs } = windowsFolders(machine);
  const apps = ["apps/git/current/cmd/git.exe", "apps/git/current/bin/git.exe"];
  return [
    ...filesIn([installFolderOf(machine, "GitForWindows")], "cmd/git.exe", "bin/git.exe"),
    ...filesIn([scoop], ...apps, "shims/git.exe"),
    ...filesIn([localScoop], ...apps),
    ...filesIn([CHOCOLATEY], "git.exe"),
    ...filesIn(programs, "Git/cmd/git.exe", "Git/bin/git.exe"),
  ];
}

/** Version managers are often known to the person's own shell alone. */
export type FindInShell = (program: "node" | "git") => Promise<string | undefined>;

function detector(name: string, program: "node" | "git", usualPlaces: (machine: Machine) => string[]) {
  return async (machine: Machine, findInShell: FindInShell): Promise<RuntimeToolStatus> => {
    // One path is settled on before anything is run, and `find` on the list keeps its order.
    const known = machine.find(program) ?? usualPlaces(machine).find((file) => machine.exists(file));
    // The shell is asked last, and only when neither step above gave a path.
    const path = known ?? (await findInShell(program));
    if (!path) return unavailable(`未找到 ${name}。请安装 ${name} 后重试。`);
    const version = await versionOf(machine, path);
    if (version) return { available: true, version, path, error: null };
    console.warn(`[${name} 检测] 已找到但无法执行: ${path}`);
    // The path is kept here, which tells a program that does not run from one that was not found,
    // where it is null.
    return unavailable(`${name} 已找到但无法执行`, path);
  };
}

export const detectNodeRuntime = detector("Node.js", "node", usualPlacesOfNode);
export const detectGit = detector("Git", "git", usualPlacesOfGit);

/** Nothing needs Bun, so its absence is no error. */
export async function detectBun(machine: Machine): Promise<RuntimeStatus["bun"]> {
  const { platform, home } = machine;
  const ownPlace = platform === "win32" ? win32.join(home, ".bun/bin/bun.exe") : posix.join(home, ".bun/bin/bun");
  const path = machine.find("bun") ?? (machine.exists(ownPlace) ? ownPlace : undefined);
  const version = path && (await versionOf(machine, path));
  if (version) return { available: true, version, path, source: "system", error: null };
  // Only a Bun that is there but gives no version is worth a warning; both cases return the same
  // status with a null error.
  if (path) console.warn(`[Bun 检测] system 位置的 Bun 无法执行: ${path}`);
  return { ...unavailable(null), source: null };
}

/** What no agent reads without the person's word, and what of Riziro's own it never changes without it. */
import { lstat, readdir } from "node:fs/promises";
import { join, relative, resolve, sep } from "node:path";
import {
  DATA_VOLUME,
  isWithin,
  leadsAnywhere,
  readPlainFile,
  realPathOf,
  realPathsOf,
  stepsWithin,
} from "@riziro/storage/files";
import { findProjectServerSettings, findSecretPlaces, isServerSettings } from "@riziro/storage/root";
import type { PathUse } from "@riziro/shared/permissions";
import { joinAsWritten, matchesOf } from "./real-path";

/** "unknown": there is too much to look through, or names that a shell would take apart. */
export type Exposure = "none" | "secret" | "unknown";

export interface ProtectedPaths {
  /** The places that a path, as an agent wrote it in this folder, may stand for. */
  placesOf(path: string, folder: string): string[];
  exposureOf(use: PathUse, folder: string): Promise<Exposure>;
  /** Whether a change at this place would change Riziro itself. */
  isConfiguration(place: string): Promise<boolean>;
  /** Whether git or a shell runs what stands there, with a command that only reads or with none of the agent's. */
  startsPrograms(place: string): Promise<boolean>;
}

const MAX_FOLDERS = 4000;
const LARGEST_SETTINGS = 10 * 1024 * 1024;
/** People keep it among their documents. */
const passwordSafe = /\.kdbx?$/i;
const harmlessDevices = new Set(["/dev/null", "/dev/stdin"]);
/** Below a workspace's configuration, these hold the work itself, and notes on it that nothing obeys. */
const workFolders = /^(sessions|workspace-files|(\.riziro\/)?memory)\/./;

const gitStartFile = /\/\.git\/(.*\/)?(config|config\.worktree|commondir|hooks)(\/|$)/i;
const startFilesInHome = [
  ".gitconfig",
  ".config/git",
  ".profile",
  ".config/fish",
  ".bashrc",
  ".bash_profile",
  ".bash_login",
  ".zshrc",
  ".zshenv",
  ".zprofile",
  ".zlogin",
  ".bash_aliases",
  ".bash_logout",
  ".bashrc.d",
  ".config/autostart",
  ".config/systemd",
  "Library/LaunchAgents",
  // PowerShell's profiles, and what Windows starts with the person's login.
  "Documents/PowerShell",
  "Documents/WindowsPowerShell",
  "AppData/Roaming/Microsoft/Windows/Start Menu",
  // These folders stand in front on the PATH: a file called "ls" in them would run as a command that only reads.
  "bin",
  ".local/bin",
];

/** Below the root, where the runtimes keep what was too long for the model; the group is the session's id. */
const keptOutput = /^sdk-config\/(?:pi-sessions|projects\/[^/]+)\/([^/]+)\/(?:command-output|tool-results)(?:\/|$)/;

/** For one tool call: links may lead elsewhere by the next. `ownIds` are the session's, and its runtime's for it. */
export async function findProtectedPaths(
  configDir: string,
  homeDir: string,
  ownIds: readonly string[],
): Promise<ProtectedPaths> {
  const root = await realPathOf(configDir);
  const secrets = await findSecretPlaces(root, homeDir);
  let startFiles: Promise<string[]> | undefined;
  // The agent is told to read it there, and has been allowed the call that it came from.
  const isOwnOutput = (real: string) =>
    ownIds.some((id) => id === keptOutput.exec(relative(root, real).replaceAll(sep, "/"))?.[1]);
  const isSecret = (real: string) =>
    leadsAnywhere(real) ||
    isServerSettings(real) ||
    passwordSafe.test(real) ||
    (secrets.some((secret) => isWithin(secret, real)) && !isOwnOutput(real));

  async function holdsSecret(real: string): Promise<boolean> {
    const below = await Promise.all(
      [...secrets, "/proc/self", DATA_VOLUME]
        .filter((secret) => isWithin(real, secret))
        .map((secret) => lstat(secret).catch(() => undefined)),
    );
    return below.some(Boolean);
  }

  let serverSettings: Promise<string[]> | undefined;
  /** Every project has such a file, and most have no key in it. */
  async function holdsServerKeys(real: string): Promise<boolean> {
    serverSettings ??= findProjectServerSettings(root);
    const below = (await serverSettings).filter((file) => isWithin(real, file));
    return (await Promise.all(below.map(hasServerKeys))).includes(true);
  }

  async function exposureAt(place: string, use: PathUse): Promise<Exposure> {
    const { reach, splitsNames } = use;
    const real = await realPathOf(place);
    if (isSecret(real)) return "secret";
    if (reach === "names" || reach === "file") return "none";
    if (await holdsSecret(real)) return "secret";
    // What begins in their folder comes to them all the same.
    const passesOver = use.passesOverServerKeys && !/[\\/]\.riziro$/i.test(real);
    if (!passesOver && (await holdsServerKeys(real))) return "secret";
    return reach === "tree" ? "none" : exposureThroughLinks(real, splitsNames);
  }

  async function exposureThroughLinks(start: string, splitsNames?: RegExp): Promise<Exposure> {
    const folders = new Set([start]);
    for (const folder of folders) {
      if (folders.size > MAX_FOLDERS) return "unknown";
      for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
        if (splitsNames?.test(entry.name)) return "unknown";
        if (entry.isDirectory()) folders.add(join(folder, entry.name));
        if (!entry.isSymbolicLink()) continue;
        const goal = await realPathOf(join(folder, entry.name));
        if (isSecret(goal) || (await holdsSecret(goal))) return "secret";
        folders.add(goal);
      }
    }
    return "none";
  }

  // Quotes decide whether "~" is the home folder, and the words no longer tell of them.
  const spellingsOf = (path: string) => (/^~([\\/]|$)/.test(path) ? [homeDir + path.slice(1), path] : [path]);

  return {
    placesOf: (path, folder) => spellingsOf(path).map((spelling) => joinAsWritten(folder, spelling)),

    async exposureOf(given, folder) {
      if (harmlessDevices.has(given.path)) return "none";
      const use = withoutDescent(given);
      for (const spelling of spellingsOf(use.path)) {
        const matches = use.isPattern ? await matchesOf(spelling, folder) : [];
        if (!matches || matches.some((name) => use.splitsNames?.test(name))) return "unknown";
        // A pattern that matches nothing stays as it is.
        for (const path of [spelling, ...matches]) {
          const exposure = await exposureAt(joinAsWritten(folder, path), use);
          if (exposure !== "none") return exposure;
        }
      }
      return use.reach === "linked tree" && use.splitsNames?.test(use.path.replace(/[*?[]/g, "")) ? "unknown" : "none";
    },

    async startsPrograms(place) {
      const real = await realPathOf(place);
      if ([resolve(place), real].some((path) => gitStartFile.test(path.replaceAll(sep, "/")))) return true;
      // Many people keep these as links into a repository.
      startFiles ??= realPathsOf(startFilesInHome.map((name) => join(homeDir, name)));
      return (await startFiles).some((file) => isWithin(file, real));
    },

    async isConfiguration(place) {
      const real = await realPathOf(place);
      if (isWithin(root, real)) {
        const [first, , ...inWorkspace] = stepsWithin(root, real);
        return first !== "agent-workspaces" || !workFolders.test(`${inWorkspace.join("/")}/.`);
      }
      // A project keeps its own in a folder of this name.
      const inProject = /\/\.riziro(?:\/(.*))?$/i.exec(real.replaceAll(sep, "/"));
      return inProject !== null && !workFolders.test(`${inProject[1] ?? ""}/.`);
    },
  };
}

async function hasServerKeys(file: string): Promise<boolean> {
  const text = await readPlainFile(file, LARGEST_SETTINGS, { followsLinks: true }).then(String, () => "");
  return /"(env|headers)"\s*:\s*\{\s*"|key|token|secret|passw|auth/i.test(text);
}

/** Some shells take "**" through all folders below. */
function withoutDescent(use: PathUse): PathUse {
  const descent = use.isPattern ? /(?<=^|\/)\*\*+\//.exec(use.path) : null;
  if (!descent) return use;
  const path = use.path.slice(0, descent.index) || ".";
  // From anywhere below, ".." leads anywhere.
  if (use.path.includes("..", descent.index)) return { ...use, path: "/", isPattern: false, reach: "tree" };
  return { ...use, path, reach: use.reach === "names" && !use.splitsNames ? "names" : "linked tree" };
}

/** A login shell may take seconds, so what it knows is asked once for a session and kept. */
import { createHash, randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { join, posix } from "node:path";
import { atomicWriteFileSync } from "@riziro/storage/files";
import { assertSafePathSegment } from "@riziro/shared/paths";
import { loadLoginShellEnv } from "./host-environment";
import type { Machine } from "./machine";
import { splitPath } from "./search-path";

export interface ShellSnapshot {
  id: string;
  sessionId: string;
  cwd: string;
  shell: { kind: "bash" | "zsh" | "sh"; path: string; login: boolean; source: "detected" | "fallback" };
  env: Record<string, string>;
  pathEntries: string[];
  commandPaths: Record<string, string | null>;
  createdAt: number;
  capturedAt: number;
  source: "login-shell" | "process-env";
  version: number;
  envHash: string;
}

type Place = Pick<ShellSnapshot, "sessionId" | "cwd">;
/** What is the same for all sessions. */
type Surroundings = Pick<ShellSnapshot, "env" | "pathEntries" | "commandPaths" | "source">;

const VERSION = 1;
/** A profile exports keys under every name one can think of, so only these are kept. */
const KEPT_VARIABLES = ["PATH", "SHELL", "HOME", "USER", "LANG"];
const COMMANDS = ["bash", "git", "node", "python3"] as const;

const digestOf = (value: unknown) => createHash("sha256").update(JSON.stringify(value)).digest("hex");

/** Sessions that begin together, as those of an agent that shares its work, ask one login shell. */
const SHARED_MS = 30_000;

/** Not for Windows, which has no login shell: there the host's own environment is all there is. */
export function createShellSnapshots(machine: Machine, folder: string) {
  let last: { shell: string; askedAt: number; found: Promise<Surroundings> } | undefined;
  function surroundingsOf(shell: string): Promise<Surroundings> {
    if (last?.shell !== shell || performance.now() - last.askedAt > SHARED_MS) {
      last = { shell, askedAt: performance.now(), found: lookAround(machine, shell) };
    }
    return last.found;
  }
  return {
    snapshotOf: (place: Place) => getShellSnapshot(machine, folder, place, surroundingsOf),
    /** Where the person's commands find a program. On other systems the host has their PATH already. */
    async find(program: (typeof COMMANDS)[number]): Promise<string | undefined> {
      if (machine.platform !== "linux") return undefined;
      return (await surroundingsOf(detectDefaultShell(machine).path)).commandPaths[program] ?? undefined;
    },
  };
}

async function getShellSnapshot(
  machine: Machine,
  folder: string,
  { sessionId, cwd }: Place,
  surroundingsOf: (shell: string) => Promise<Surroundings>,
): Promise<ShellSnapshot> {
  const shell = detectDefaultShell(machine);
  // In a folder of the session's own, which goes with it.
  const file = join(
    folder,
    assertSafePathSegment(sessionId, "sessionId"),
    `${digestOf([sessionId, cwd, shell.path]).slice(0, 32)}.json`,
  );
  const stored = readSnapshot(file);
  if (stored?.sessionId === sessionId && stored.cwd === cwd) return stored;

  const snapshot = createShellSnapshot({ sessionId, cwd }, shell, await surroundingsOf(shell.path));
  try {
    atomicWriteFileSync(file, `${JSON.stringify(snapshot, null, 2)}\n`, undefined, { isFlushed: false });
  } catch (error) {
    console.warn(`[Shell 快照] 写入失败，继续使用内存快照: ${(error as Error).message}`);
  }
  return snapshot;
}

function detectDefaultShell({ env, platform }: Machine): ShellSnapshot["shell"] {
  const path = env["SHELL"] || (platform === "darwin" ? "/bin/zsh" : "/bin/sh");
  const name = posix.basename(path).toLowerCase();
  return {
    kind: name === "bash" || name === "zsh" ? name : "sh",
    path,
    login: true,
    source: env["SHELL"] ? "detected" : "fallback",
  };
}

/** At once: it is small, and each turn begins with it. */
function readSnapshot(file: string): ShellSnapshot | undefined {
  try {
    const { envHash, ...content } = JSON.parse(readFileSync(file, "utf8")) as ShellSnapshot;
    return content.version === VERSION && envHash === digestOf(content) ? { ...content, envHash } : undefined;
  } catch {
    return undefined;
  }
}

async function lookAround(machine: Machine, shell: string): Promise<Surroundings> {
  const login = await loadLoginShellEnv(machine, shell).catch((error: Error) => {
    console.warn(`[Shell 快照] 读取 login shell 失败，改用应用自身的环境: ${error.message}`);
    return undefined;
  });
  const all = { ...machine.env, ...login };
  const env = Object.fromEntries(KEPT_VARIABLES.flatMap((name) => (all[name] ? [[name, all[name]]] : [])));
  const pathEntries = splitPath(env["PATH"], machine.platform);
  const locate = (command: string) =>
    pathEntries
      .map((entry) => posix.join(entry, command))
      .find((file) => posix.isAbsolute(file) && machine.exists(file));
  const commandPaths = Object.fromEntries(COMMANDS.map((command) => [command, locate(command) ?? null]));
  return { env, pathEntries, commandPaths, source: login ? "login-shell" : "process-env" };
}

function createShellSnapshot(place: Place, shell: ShellSnapshot["shell"], surroundings: Surroundings): ShellSnapshot {
  const now = Date.now();
  const content: Omit<ShellSnapshot, "envHash"> = {
    id: randomUUID(),
    ...place,
    shell,
    ...surroundings,
    createdAt: now,
    capturedAt: now,
    version: VERSION,
  };
  return { ...content, envHash: digestOf(content) };
}

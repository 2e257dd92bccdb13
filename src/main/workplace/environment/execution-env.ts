import { posix, win32 } from "node:path";
import type { ExecutionEnv } from "@riziro/agent-core/contract";
import { windowsProgram } from "@riziro/desktop/processes";
import type { RuntimeStatus } from "@riziro/shared/messages";
import type { ProxyInForce } from "../../models/channels";
import type { Machine } from "./machine";
import { joinPath, pathEntriesOf, pathKeyOf } from "./search-path";
import type { ShellSnapshot } from "./shell-snapshot";

export type ShellPreference = "auto" | "git-bash" | "wsl";

interface ExecutionFacts {
  status: RuntimeStatus;
  snapshot: ShellSnapshot | undefined;
  proxy: ProxyInForce | undefined;
  /** The first that the machine has is taken. */
  windowsShells: readonly Exclude<ShellPreference, "auto">[];
}

export function buildExecutionEnv(machine: Machine, facts: ExecutionFacts): ExecutionEnv {
  const { platform } = machine;
  const { status, snapshot, proxy } = facts;
  const bunFolders =
    status.bun.available && status.bun.path ? [(platform === "win32" ? win32 : posix).dirname(status.bun.path)] : [];
  // A system's profile sets the PATH anew. What the host has beyond that stays within reach, behind it.
  const searchPath = joinPath(
    [...(snapshot?.pathEntries ?? []), ...pathEntriesOf(machine.env, platform), ...bunFolders],
    platform,
  );
  const env: Record<string, string> = {
    ...(searchPath && { [pathKeyOf(machine.env)]: searchPath }),
    ...proxyVariables(machine, proxy),
    ...gitVariables(machine),
  };
  if (platform !== "win32") {
    // Each git of an agent would ask the person for Apple's developer tools, where those are missing.
    if (platform === "darwin") env["APPLE_SUPPRESS_DEVELOPER_TOOL_POPUP"] = "1";
    // Models write their commands for bash, whichever shell the person types in.
    return { env, shellKind: "posix", shellPath: snapshot?.commandPaths["bash"] ?? machine.find("bash") ?? "/bin/sh" };
  }
  const shell = chooseWindowsShellEnv(machine, facts);
  // Left alone, Python prints and reads files in the system's code page.
  const PYTHONUTF8 = machine.env["PYTHONUTF8"] ?? "1";
  return { ...shell, env: { ...env, PYTHONUTF8, ...shell.env } };
}

function proxyVariables({ env, platform }: Machine, proxy: ProxyInForce | undefined): Record<string, string> {
  if (!proxy) return {};
  const { address, exceptions } = proxy;
  const given = (env["NO_PROXY"] ?? env["no_proxy"])?.split(",") ?? [];
  // Windows' own "<local>" says nothing to other programs, and a batch file that repeats it would look for a file.
  const places = exceptions.filter((entry) => !/[<>]/.test(entry));
  const direct = [...new Set([...given, ...places, "localhost", "127.0.0.1", "::1"])].join(",");
  const variables = { HTTP_PROXY: address, HTTPS_PROXY: address, NO_PROXY: direct };
  if (platform === "win32") return variables;
  // Some programs read only the one spelling, some only the other.
  return { ...variables, http_proxy: address, https_proxy: address, no_proxy: direct };
}

/** ":" is git's own word for an editor that leaves the text as it is. */
const NO_EDITOR = ":";
const SETTINGS_FOR_GIT = [
  // Left alone, it writes each letter of a Chinese file name as three numbers.
  ["core.quotePath", "false"],
  // The person's editor would open before them, and the agent wait until they close it.
  ["core.editor", NO_EDITOR],
  ["sequence.editor", NO_EDITOR],
] as const;

/** Settings that come this way are counted, and a command can still choose others. */
function gitVariables({ env }: Machine): Record<string, string> {
  const before = Number(env["GIT_CONFIG_COUNT"]) || 0;
  const settings = SETTINGS_FOR_GIT.flatMap(([key, value], place) => [
    [`GIT_CONFIG_KEY_${before + place}`, key],
    [`GIT_CONFIG_VALUE_${before + place}`, value],
  ]);
  // What stands in the person's profile would win over them.
  const editors = ["GIT_EDITOR", "GIT_SEQUENCE_EDITOR"].filter((name) => env[name]).map((name) => [name, NO_EDITOR]);
  return {
    GIT_CONFIG_COUNT: String(before + SETTINGS_FOR_GIT.length),
    ...Object.fromEntries([...settings, ...editors]),
  };
}

function chooseWindowsShellEnv(machine: Machine, { status: { shell }, windowsShells }: ExecutionFacts): ExecutionEnv {
  const variables = (kind: string, path: string) => ({
    RIZIRO_WINDOWS_SHELL: kind,
    CLAUDE_CODE_SHELL: path,
    SHELL: path,
  });
  for (const shellKind of windowsShells) {
    if (shellKind === "git-bash" && shell?.gitBash.available && shell.gitBash.path) {
      return { env: variables(shellKind, shell.gitBash.path), shellKind, shellPath: shell.gitBash.path };
    }
    if (shellKind === "wsl" && shell?.wsl.available) {
      const launcher = windowsProgram("wsl.exe", machine.env);
      const wslCommand = machine.exists(launcher) ? launcher : "wsl.exe";
      const wslDistro = shell.wsl.defaultDistro;
      const env = { ...variables(shellKind, wslCommand), ...(wslDistro && { RIZIRO_WSL_DISTRO: wslDistro }) };
      return { env, shellKind, wslCommand, ...(wslDistro && { wslDistro }) };
    }
  }
  return { env: {} };
}

/** The host's environment without what is only the host's: for programs that the person uses directly. */
export function personEnvironment({ env, platform }: Pick<Machine, "env" | "platform">): Record<string, string> {
  const own = Object.entries(env).filter(
    (entry): entry is [string, string] => entry[1] !== undefined && !/^RIZIRO_/i.test(entry[0]),
  );
  const environment = Object.fromEntries(own);
  // A program that was not started from a terminal may know no language, and shells then take Chinese for raw bytes.
  const hasLanguage = ["LC_ALL", "LC_CTYPE", "LANG"].some((name) => environment[name]);
  if (platform === "win32" || hasLanguage) return environment;
  return { ...environment, LC_CTYPE: platform === "darwin" ? "UTF-8" : "C.UTF-8" };
}

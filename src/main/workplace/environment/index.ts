/** The programs of this machine that agents need, and the environment in which they run. */
import type { ExecutionEnv } from "@riziro/agent-core/contract";
import { createGit, type Git } from "@riziro/storage/git";
import type { EnvironmentCheckResult, RuntimeStatus } from "@riziro/shared/messages";
import type { ProxyInForce } from "../../models/channels";
import { checkEnvironment } from "./check";
import { buildExecutionEnv, personEnvironment, type ShellPreference } from "./execution-env";
import { loadShellEnvironment } from "./host-environment";
import { thisMachine, type Machine } from "./machine";
import { detectRuntimes } from "./runtime-status";
import { createShellSnapshots } from "./shell-snapshot";

/** Which programs this machine has for agents, and what their commands run with. */
export interface LocalEnvironment {
  /** Detects once; whoever asks later gets the newest result. Never rejects. */
  initializeRuntime(): Promise<RuntimeStatus>;
  /** Null until the first detection has ended. */
  getRuntimeStatus(): RuntimeStatus | null;
  /** After the person has installed something. */
  reinitRuntime(): Promise<RuntimeStatus>;
  /** Looks anew, against the versions that agents need. */
  check(): Promise<EnvironmentCheckResult>;
  /** Undefined on a machine without git. */
  git(): Promise<Git | undefined>;
  /** What a shell has that the person opens. */
  personEnvironment(): Promise<Record<string, string>>;
  /** For one turn. */
  executionEnv(turn: {
    sessionId: string;
    cwd: string;
    /** Who could not even begin without one takes another than the person has chosen, where that is missing. */
    needsShell?: boolean | undefined;
    proxy?: ProxyInForce | undefined;
  }): Promise<ExecutionEnv>;
}

export interface EnvironmentPorts {
  paths: { runtimeCachePath: string; shellSnapshotsDir: string };
  isPackaged: boolean;
  shellPreference(): ShellPreference | undefined;
  /** Hears each finding. */
  found?(status: RuntimeStatus): void;
  machine?: Machine;
}

export function createEnvironment({
  paths,
  isPackaged,
  shellPreference,
  found,
  machine = thisMachine(),
}: EnvironmentPorts): LocalEnvironment {
  let status: RuntimeStatus | null = null;
  let newest: Promise<RuntimeStatus> | undefined;

  async function detect(useCache: boolean): Promise<RuntimeStatus> {
    // One look after the other, so that an older finding never replaces a newer one.
    await newest;
    const envLoaded = await loadShellEnvironment(machine, isPackaged);
    status = await detectRuntimes(machine, {
      cachePath: paths.runtimeCachePath,
      useCache,
      envLoaded,
      findInShell: shells.find,
    });
    found?.(status);
    return status;
  }

  const shells = createShellSnapshots(machine, paths.shellSnapshotsDir);
  const initializeRuntime = () => (newest ??= detect(true));

  return {
    initializeRuntime,
    getRuntimeStatus: () => status,
    reinitRuntime: () => (newest = detect(false)),
    check: () => checkEnvironment(machine, shells.find),
    async git() {
      const { available, path } = (status ?? (await initializeRuntime())).git;
      return available && path ? createGit(path) : undefined;
    },
    async personEnvironment() {
      await initializeRuntime();
      return personEnvironment(machine);
    },
    async executionEnv({ sessionId, cwd, needsShell, proxy }) {
      const [known, snapshot] = await Promise.all([
        status ?? initializeRuntime(),
        machine.platform === "win32" ? undefined : shells.snapshotOf({ sessionId, cwd }),
      ]);
      const preference = shellPreference();
      const preferred = preference === "git-bash" || preference === "wsl" ? [preference] : [];
      const others = preferred.length === 0 || needsShell ? (["git-bash", "wsl"] as const) : [];
      return buildExecutionEnv(machine, {
        status: known,
        snapshot,
        proxy,
        windowsShells: [...preferred, ...others],
      });
    },
  };
}

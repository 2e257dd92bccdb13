import type { InstallerManifest, RuntimeStatus } from "@riziro/shared/messages";
import { atom } from "jotai";
import { desktopAPI } from "../lib/desktop-api";
import { followHost } from "../lib/follow-host";
import { appSettingsAtom } from "./settings/app-settings";

/** Which programs this machine has for agents, as the host last found them. */
export const runtimeStatusAtom = atom<RuntimeStatus | null>(null);
runtimeStatusAtom.onMount = (take) =>
  followHost<RuntimeStatus | null>({
    name: "运行环境",
    load: desktopAPI.getRuntimeStatus,
    subscribe: desktopAPI.onRuntimeStatusChanged,
    take,
  });

export const installerManifestAtom = atom<InstallerManifest | null>(null);

export interface InstallerDownload {
  status: "downloading" | "done" | "failed" | "cancelled";
  downloaded: number;
  total: number;
  /** Bytes per second. */
  speed: number;
  filePath?: string;
  error?: string;
}

/** By the installer and the machine's architecture, "nodejs:x64". They go on while nobody looks. */
export const installerDownloadsAtom = atom<Readonly<Record<string, InstallerDownload>>>({});

/** Only on Windows can the shell be missing in which agents run commands. */
export const windowsShellReadyAtom = atom((get) => {
  const status = get(runtimeStatusAtom);
  return status !== null && (!status.shell || status.shell.gitBash.available || status.shell.wsl.available);
});
export const nodeAvailableAtom = atom((get) => get(runtimeStatusAtom)?.node.available === true);

/** Without a shell no agent runs, and without Git no file comes back. Node.js is only needed by some MCP servers. */
export const environmentNeedsAttentionAtom = atom((get) => {
  const status = get(runtimeStatusAtom);
  if (!status || get(appSettingsAtom).environmentCheckSkipped) return false;
  return !status.git.available || !get(windowsShellReadyAtom);
});

import type { InstallerManifest, RuntimeStatus } from "@riziro/shared/messages";
import { atom } from "jotai";
import { appSettingsAtom } from "../settings/app-settings";

/** Which programs this machine has for agents, as the host last found them. */
export const runtimeStatusAtom = atom<RuntimeStatus | null>(null);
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

export const environmentNeedsAttentionAtom = atom((get) => {
  const { lastEnvironmentCheck, environmentCheckSkipped } = get(appSettingsAtom);
  return lastEnvironmentCheck?.hasIssues === true && !environmentCheckSkipped;
});

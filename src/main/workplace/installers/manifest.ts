import { isRecord } from "@riziro/shared";
import type { HttpClient } from "@riziro/desktop/network";
import type { InstallerEntry, InstallerManifest } from "@riziro/shared/messages";

const CACHE_PERIOD_MS = 60 * 60 * 1000;
const MAXIMUM_BYTES = 1024 * 1024;

export interface ManifestPorts {
  http(): HttpClient;
  /** Where the list of installers lies; without one only the built-in list counts. */
  address(): string | undefined;
  /** What is offered when the list cannot be had, or lacks it. Each names its checksum. */
  builtIn: readonly InstallerEntry[];
}

export function createInstallerManifest({ http, address, builtIn }: ManifestPorts) {
  let known: { manifest: InstallerManifest; readAt: number } | undefined;

  async function readRemote(url: string): Promise<InstallerEntry[]> {
    const answer = await http().send({ url, headers: { accept: "application/json" } });
    if (answer.status < 200 || answer.status > 299) throw new Error(`HTTP ${answer.status}`);
    const { text, isComplete } = await answer.readText(MAXIMUM_BYTES);
    const read = isComplete ? (JSON.parse(text) as unknown) : undefined;
    if (!isRecord(read) || !Array.isArray(read.installers)) throw new Error("Manifest format invalid");
    return read.installers.filter(isRecord) as unknown as InstallerEntry[];
  }

  /** Never fails: what cannot be read is replaced by the built-in list, and asked for again next time. */
  return async function fetchInstallerManifest(force = false): Promise<InstallerManifest> {
    if (!force && known && performance.now() - known.readAt < CACHE_PERIOD_MS) return known.manifest;
    const url = address();
    if (!url) return { installers: [...builtIn] };
    try {
      const remote = await readRemote(url);
      const missing = builtIn.filter((entry) => !remote.some((other) => isSame(entry, other)));
      known = { manifest: { installers: [...remote, ...missing] }, readAt: performance.now() };
      console.info(
        `[Installer Manifest] 远程清单获取成功，共 ${remote.length} 项，补齐 ${missing.length} 项本地 fallback`,
      );
      return known.manifest;
    } catch (error) {
      console.warn("[Installer Manifest] 远程清单获取失败，降级到内置 fallback:", error);
      return { installers: [...builtIn] };
    }
  };
}

function isSame(one: InstallerEntry, other: InstallerEntry): boolean {
  return one.id === other.id && one.platform === other.platform && one.arch === other.arch;
}

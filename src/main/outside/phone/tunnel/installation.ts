/** Which version of the tunnel program is in use. Each has a folder of its own, and the one before stays for a way back. */
import { randomUUID } from "node:crypto";
import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { runProcess } from "@riziro/desktop/processes";
import { flushAll, renamePatiently } from "@riziro/storage/files";
import { selectClientArchive, type createReleases, type ReleasePlaces } from "./releases";
import { isVersion } from "./settings";
import type { TunnelStore } from "./store";

interface InstallationPorts {
  folder: string;
  store: TunnelStore;
  releases(): ReturnType<typeof createReleases>;
  places: ReleasePlaces;
  /** The program is at work, or about to end. */
  isInUse(): boolean;
}

/**
 * Installing never touches the version in use: a new one is built in a scratch folder, renamed
 * into place, and only then entered in the store.
 */
export function createInstallation({ folder, store, releases, places, isInUse }: InstallationPorts) {
  let isInstalling = false;

  /** Gives the folder that holds it, complete and tried. */
  async function fetchInto(scratch: string, version: string): Promise<string> {
    const { extractBinary } = await import("./archive");
    const source = releases();
    const release = await source.of(version);
    const archive = selectClientArchive(release, places.downloads, process.platform, process.arch);
    // `download` has compared size and digest before anything is unpacked here.
    const program = await extractBinary(await source.download(archive), archive);
    await mkdir(scratch, { recursive: true, mode: 0o700 });
    await writeFile(join(scratch, archive.binary), program, { mode: 0o700 });
    // Running it once shows that it works on this computer and is the version asked for, before it
    // replaces another. It gets ten seconds.
    const said = await runProcess(join(scratch, archive.binary), ["--version"], { timeoutMs: 10_000 });
    if (said.stdout.trim() !== version) throw new Error("FRP 二进制版本不匹配");
    return archive.binary;
  }

  function assertIdle(): void {
    if (isInstalling) throw new Error("安装操作进行中");
  }

  return {
    assertIdle,
    async install(version: unknown): Promise<void> {
      // The flag is set below without an `await` in between, so two calls cannot both pass.
      if (isInstalling || isInUse()) throw new Error("请先停止 FRP，再安装版本");
      if (!isVersion(version)) throw new Error("版本无效");
      isInstalling = true;
      const scratch = join(folder, `download-${randomUUID()}`);
      try {
        const wanted = store.shown()?.settings.serverVersion;
        if (wanted && wanted !== version) throw new Error("客户端版本必须与所填写服务端版本一致");
        const binary = await fetchInto(scratch, version);
        // The random part lets the same version be installed again beside its former folder.
        const place = join(folder, `frp-${version}-${randomUUID()}`);
        await flushAll(scratch);
        renamePatiently(scratch, place);
        // Drops the version before the last, so the record holds one step back and does not grow
        // into a chain. With A in use and B before it, installing C leaves C with A.
        const { previous: _, ...before } = store.installed() ?? {};
        try {
          const previous = "binary" in before ? { previous: before } : {};
          store.setInstalled({ version, binary: join(place, binary), ...previous });
        } catch (error) {
          // The rename has already happened, so removing `scratch` would no longer reach this
          // folder.
          await rm(place, { recursive: true, force: true });
          throw error;
        }
      } finally {
        // After a successful rename nothing is left there, and `force` makes that no error.
        await rm(scratch, { recursive: true, force: true });
        isInstalling = false;
      }
    },
    /** The settings name the version that the server has to have, so they go along. */
    rollBack(): void {
      assertIdle();
      // Current and previous change places, so rolling back twice returns to the start. The
      // previous one must still be there, or the record would name a missing program.
      const { previous, ...current } = store.installed() ?? {};
      if (!previous || !store.isThere(previous) || !("binary" in current)) throw new Error("没有可回滚版本");
      const settings = store.load();
      if (settings) store.save({ ...settings, serverVersion: previous.version });
      store.setInstalled({ ...previous, previous: current });
    },
  };
}

/** The installed plugins as they lie on the disk: a folder for each, named by its id. */
import { lstat, readdir, rm, rmdir } from "node:fs/promises";
import { join } from "node:path";
import { errorCode, isReplacementName, renamePatiently, settleReplacements } from "@riziro/storage/files";
import { createKeyedQueue } from "@riziro/storage/work";
import { messageOf } from "@riziro/shared";
import type { InstalledPlugin, UnreadablePlugin } from "@riziro/shared/messages";
import { isPluginId } from "./manifest";
import { readPackage, type PluginPackage } from "./package-folder";
import { newEntry, type PluginRegistry } from "./registry";

export interface Plugin extends InstalledPlugin {
  readonly package: PluginPackage;
}

export interface PluginLibraryPorts {
  folder: string;
  registry: PluginRegistry;
  applicationVersion: string;
}

export type PluginLibrary = ReturnType<typeof createPluginLibrary>;

/** Begins the name of a folder that no plugin can have. */
export const UNPACKED = ".unpack-";

export function createPluginLibrary({ folder, registry, applicationVersion }: PluginLibraryPorts) {
  /** What was read last. Files are only served as long as they are still the same. */
  const known = new Map<string, Plugin>();
  const lastRead = new Map<string, Plugin>();
  const queue = createKeyedQueue();
  let isSettled = false;
  let wasListed = false;

  const pluginFolder = (id: string) => join(folder, id);
  /** Nobody looks at a folder while it is exchanged. */
  const inTurn = <Result>(work: () => Promise<Result>): Promise<Result> => queue.run("plugins", work);

  /** Finishes what an end of the program has broken off. */
  async function settle(): Promise<void> {
    if (isSettled) return;
    isSettled = true;
    try {
      await settleReplacements(folder);
      for (const name of await foldersIn(folder)) {
        if (name.startsWith(UNPACKED)) await rm(join(folder, name), { recursive: true, force: true });
      }
    } catch (error) {
      console.error("[插件] 残留临时目录清理异常:", error);
    }
  }

  /** For work that has its turn. */
  async function readNow(id: string): Promise<Plugin | undefined> {
    const plugin = await readFolder(id).catch((error: unknown) => {
      console.warn(`[插件] 跳过无效插件 ${id}:`, error);
      return undefined;
    });
    if (plugin) lastRead.set(id, plugin);
    else lastRead.delete(id);
    return plugin;
  }

  /** Throws for one that cannot be used. */
  async function readFolder(id: string): Promise<Plugin | undefined> {
    const before = known.get(id);
    known.delete(id);
    if (!isPluginId(id)) return undefined;
    await settle();
    const place = pluginFolder(id);
    const entry = await lstat(place).catch(() => undefined);
    if (!entry?.isDirectory()) return undefined;
    const found = await readPackage(place, applicationVersion, before?.package);
    if (found.manifest.id !== id || found.root !== place) throw new Error("插件 id 与目录名不一致");
    const times = { installedAt: entry.mtimeMs, updatedAt: entry.mtimeMs };
    const plugin = { manifest: found.manifest, enabled: false, ...times, ...registry.entryOf(id), package: found };
    known.set(id, plugin);
    return plugin;
  }

  /** Somebody has put a folder there by hand, under whatever name. */
  async function adopt(name: string): Promise<void> {
    try {
      const { root, manifest } = await readPackage(join(folder, name), applicationVersion);
      const place = pluginFolder(manifest.id);
      if ((await foldersIn(folder)).includes(manifest.id)) return;
      renamePatiently(root, place);
      // Other files beside the package are the person's.
      if (root !== join(folder, name)) await rmdir(join(folder, name)).catch(() => {});
      if (!registry.entryOf(manifest.id)) registry.set(manifest.id, newEntry());
    } catch {
      // The folder holds no plugin.
    }
  }

  const list = (): Promise<Plugin[]> =>
    inTurn(async () => {
      await settle();
      for (const name of await foldersIn(folder)) {
        if (!name.startsWith(".") && !isReplacementName(name) && !isPluginId(name)) await adopt(name);
      }
      const found = new Map<string, Plugin>();
      for (const id of (await foldersIn(folder)).filter(isPluginId).sort()) {
        const plugin = await readNow(id);
        if (plugin) found.set(id, plugin);
      }
      for (const id of [...lastRead.keys()]) if (!found.has(id)) lastRead.delete(id);
      wasListed = true;
      return [...found.values()];
    });

  return {
    inTurn,
    pluginFolder,
    settle,
    readNow,

    /** Looks at the disk, where somebody may have changed it. */
    read: (id: string): Promise<Plugin | undefined> => inTurn(() => readNow(id)),

    /** As it was read last. */
    find: async (id: string): Promise<Plugin | undefined> => known.get(id) ?? inTurn(() => readNow(id)),

    /** As find, but at once, also while the plugin is read anew. Nothing is served from it. */
    lastRead: (id: string): Plugin | undefined => lastRead.get(id),

    /** All that can be read, in the order of their ids. It looks at every file. */
    list,

    /** The installed ones that nobody else hears of. */
    unreadable: (): Promise<UnreadablePlugin[]> =>
      inTurn(async () => {
        const found: UnreadablePlugin[] = [];
        for (const id of (await foldersIn(folder)).filter(isPluginId).sort()) {
          if (lastRead.has(id) || !registry.entryOf(id)) continue;
          await readFolder(id).catch((error: unknown) => found.push({ id, reason: messageOf(error) }));
        }
        return found;
      }),

    /** All plugins, as they were read last. */
    async findAll(): Promise<Plugin[]> {
      if (!wasListed) return list();
      return [...lastRead.keys()].sort().map((id) => lastRead.get(id)!);
    },
  };
}

export async function foldersIn(folder: string): Promise<string[]> {
  try {
    const entries = await readdir(folder, { withFileTypes: true });
    return entries.flatMap((entry) => (entry.isDirectory() ? [entry.name] : []));
  } catch (error) {
    if (errorCode(error) === "ENOENT") return [];
    throw error;
  }
}

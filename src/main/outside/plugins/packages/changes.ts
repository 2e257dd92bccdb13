/** What a person does with plugins: installs, updates, removes and arranges them. Failures are answers too. */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { copyFile, lstat, mkdir, rm } from "node:fs/promises";
import { dirname, isAbsolute, join } from "node:path";
import { removeFolder, replaceFolder } from "@riziro/storage/files";
import { isRecord, messageOf } from "@riziro/shared";
import type { InstalledPlugin, PluginOperationResult, PluginPagePreference } from "@riziro/shared/messages";
import { isPlacementDeclared } from "@riziro/shared/plugins";
import { isPluginId } from "./manifest";
import { foldersIn, UNPACKED, type Plugin, type PluginLibrary, type PluginLibraryPorts } from "./library";
import { readContent, readPackage, type PackageContent, type PluginPackage } from "./package-folder";
import { newEntry, readRegistry, type RegistryEntry } from "./registry";
import { unpackPackage } from "./unpack";

interface PluginChangesPorts extends PluginLibraryPorts {
  library: PluginLibrary;
  /** The plugin's files are about to be replaced or removed: nothing of it may run any more. */
  stop(pluginId: string): void;
  /** Nothing of it counts for one of the same name that comes later. */
  forget(pluginId: string): void;
  /** Called in the same moment as the new files take their place. */
  replaced(before: PackageContent, after: PluginPackage): void;
  changed(): void;
}

/**
 * The most characters a file's full path may have in its installed place. It is checked in put
 * before anything is copied.
 */
const LONGEST_PATH = process.platform === "win32" ? 255 : 1000;

const refused = (message: string): PluginOperationResult => ({ ok: false, status: "error", message });

export function createPluginChanges(ports: PluginChangesPorts) {
  const { folder, registry, applicationVersion, library, changed } = ports;

  // Gives the work its turn in the library's queue and turns whatever it throws into an answer
  // with status "error". So a caller looks at ok and needs no catch. The work already has the
  // turn, so inside it readNow is used, not read, which would ask for a turn of its own.
  const answering = (failure: string, work: () => Promise<PluginOperationResult>): Promise<PluginOperationResult> =>
    library.inTurn(work).catch((error: unknown) => {
      console.error(`[插件] ${failure}:`, error);
      return refused(`${failure}：${messageOf(error)}`);
    });

  /** Changes something of an installed plugin. */
  const changing = (failure: string, id: string, work: (plugin: Plugin) => Promise<PluginOperationResult>) =>
    answering(failure, async () => {
      const plugin = await library.readNow(id);
      return plugin ? work(plugin) : refused("插件不存在");
    });

  async function done(
    status: "installed" | "updated" | "enabled" | "disabled",
    id: string,
    message: string,
  ): Promise<PluginOperationResult> {
    // Read again after the registry was written, so the answer shows the new state and lastRead is
    // fresh before changed() is called. If the plugin cannot be read, the answer is still ok but
    // has no plugin in it.
    const plugin = await library.readNow(id);
    changed();
    return { ok: true, status, message, ...(plugin && { plugin: withoutPackage(plugin) }) };
  }

  /** Also one that this version of the program cannot read. */
  const isInstalled = (id: string) => registry.entryOf(id) !== undefined && existsSync(library.pluginFolder(id));

  // Needs the library's turn. It tells three cases apart: readable here (usable), here but
  // unreadable (only isThere), and not here. An unreadable one also counts as present and is
  // replaced only when asked.
  async function put(found: PluginPackage, replace: boolean): Promise<PluginOperationResult> {
    const { id, name } = found.manifest;
    const target = library.pluginFolder(id);
    const usable = await library.readNow(id);
    const entry = registry.entryOf(id);
    const isThere = usable !== undefined || isInstalled(id);
    // Its rights go on only if it is still what the person has allowed.
    const before = usable?.package ?? (isThere && (await readContent(target).catch(() => undefined)));
    if (isThere && !replace) {
      const { name: present } = usable?.manifest ?? found.manifest;
      return { ok: false, status: "conflict", message: `插件「${present}」已存在，请确认替换` };
    }
    // The folder, one separator and the longest path inside it: a target of 60 characters and a
    // longest file path of 40 make 101.
    const longest = target.length + 1 + Math.max(...[...found.files.keys()].map((path) => path.length));
    if (longest > LONGEST_PATH) {
      return refused(`插件安装路径过长（${longest} 字符，上限 ${LONGEST_PATH}）：请缩短插件目录层级或插件 id`);
    }
    // Set by fill to the package as read from its new place; commit hands that one on, not the
    // source.
    let copy = found;
    async function fill(next: string): Promise<void> {
      // Goes by the files the package lists, so other things lying in the source folder are not
      // taken along.
      for (const path of found.files.keys()) {
        await mkdir(dirname(join(next, path)), { recursive: true, mode: 0o700 });
        await copyFile(join(found.root, path), join(next, path));
      }
      copy = await readPackage(next, applicationVersion);
      // The source may change between being read and being copied. Throwing here, before stop,
      // leaves the installed plugin running.
      if (copy.content !== found.content) throw new Error("插件包在安装时发生了变化");
      if (isThere) ports.stop(id);
      else ports.forget(id);
    }
    function commit(): void {
      // An update keeps enabled and installedAt, while the other fields come from newEntry. If an
      // entry is left but its folder is gone, isThere is false: the page placements are taken
      // over, but the enabled state is not.
      const { enabled, installedAt } = usable ?? entry ?? newEntry();
      registry.set(id, {
        ...newEntry(),
        ...(isThere && { enabled, installedAt }),
        ...(entry?.pagePlacements && { pagePlacements: entry.pagePlacements }),
      });
      // Nothing to compare for a new plugin, or for one whose old content could not be read.
      if (before) ports.replaced(before, copy);
    }
    await replaceFolder(target, fill, { commit });
    return isThere ? done("updated", id, `已更新插件「${name}」`) : done("installed", id, `已安装插件「${name}」`);
  }

  async function installFrom(source: string, replace: boolean): Promise<PluginOperationResult> {
    // A relative path is answered like a missing one. lstat looks at the link itself, where stat
    // would follow it and the next check would never see a link.
    const entry = isAbsolute(source) ? await lstat(source).catch(() => undefined) : undefined;
    if (!entry) return refused("插件包路径不存在");
    if (entry.isSymbolicLink()) return refused("插件包路径不能是符号链接");
    if (entry.isDirectory()) return put(await readPackage(source, applicationVersion), replace);
    if (!entry.isFile() || !/\.zip$/i.test(source)) return refused("请选择插件目录或 ZIP 文件");
    // Must come before unpacking. Settling deletes every folder that begins with UNPACKED, and put
    // would otherwise set it off through readNow and lose the fresh one.
    await library.settle();
    // The system's folder for such things is often memory.
    const unpacked = join(folder, `${UNPACKED}${randomUUID()}`);
    try {
      await unpackPackage(source, unpacked);
      // The await matters: without it the finally block would delete the folder while put is still
      // copying from it.
      return await put(await readPackage(unpacked, applicationVersion), replace);
    } finally {
      await rm(unpacked, { recursive: true, force: true });
    }
  }

  // Writes the whole entry, not a part: what the change does not name is taken from the plugin as
  // it was read. A field given as undefined replaces the old value.
  function decide(plugin: Plugin, change: Partial<RegistryEntry>): void {
    const { enabled, installedAt, updatedAt, pagePlacements } = plugin;
    registry.set(plugin.manifest.id, { enabled, installedAt, updatedAt, pagePlacements, ...change });
  }

  return {
    /**
     * Takes in the plugins of another computer that are not here, as the person has arranged them there. What they may do
     * is asked again.
     */
    async merge(packed: string, index: unknown, warn: (text: string) => void): Promise<boolean> {
      // Without a usable index the plugins still come in, each with a new entry.
      const arranged = isRecord(index) ? readRegistry(index) : {};
      let isNew = false;
      for (const id of (await foldersIn(packed)).filter(isPluginId)) {
        // Each plugin has its own turn and its own answer, so one that fails does not keep the
        // next from coming in.
        const result = await answering("安装失败", async () => {
          const found = await readPackage(join(packed, id), applicationVersion);
          // It mends one that is broken here.
          const isWhole = await readContent(library.pluginFolder(found.manifest.id)).catch(() => undefined);
          // Replaces only if the one here cannot be read. A whole one leads to "conflict", which
          // is passed over below without a warning.
          const installed = await put(found, !isWhole);
          const plugin = installed.ok && (await library.readNow(id));
          if (plugin && arranged[id]) decide(plugin, arranged[id]);
          return installed;
        });
        isNew ||= result.ok;
        if (!result.ok && result.status !== "conflict") warn(`插件 ${id} 没有导入: ${result.message}`);
      }
      // put has already told of each plugin, but before decide wrote its arrangement; this call
      // covers that.
      if (isNew) changed();
      return isNew;
    },

    install: (source: string, replace: boolean) => answering("安装失败", () => installFrom(source, replace)),

    remove: (id: string) =>
      answering("卸载失败", async () => {
        const plugin = await library.readNow(id);
        // A broken plugin cannot be read but can still be removed, if the id is valid and both its
        // entry and its folder are there.
        if (!plugin && !(isPluginId(id) && isInstalled(id))) return refused("插件不存在");
        ports.stop(id);
        await removeFolder(library.pluginFolder(id), () => registry.remove(id));
        ports.forget(id);
        // Finds no folder any more and so drops the plugin from what the library remembers.
        await library.readNow(id);
        changed();
        return { ok: true, status: "removed", message: `已卸载插件「${plugin?.manifest.name ?? id}」；插件数据已保留` };
      }),

    setEnabled: (id: string, enabled: boolean) =>
      changing("插件状态更新失败", id, async (plugin) => {
        decide(plugin, { enabled, updatedAt: Date.now() });
        const { name } = plugin.manifest;
        return enabled ? done("enabled", id, `已启用插件「${name}」`) : done("disabled", id, `已停用插件「${name}」`);
      }),

    /** Null is the plugin's own choice. */
    setPagePlacement: (id: string, pageId: string, preference: PluginPagePreference | null) =>
      changing("入口位置更新失败", id, async (plugin) => {
        const page = plugin.manifest.contributes.pages?.find((each) => each.id === pageId);
        if (!page) return refused("插件页面不存在");
        // Null and "hidden" need no declaration by the page; any other place does.
        if (preference && preference !== "hidden" && !isPlacementDeclared(page, preference)) {
          return refused("插件页面未声明此入口");
        }
        // A folder can be readable without having an entry. decide would create one, so this is
        // refused first.
        if (!registry.entryOf(id)) return refused("插件不存在");
        // With a and b arranged, null for a leaves only b; null for b after that leaves nothing,
        // and the field becomes undefined instead of an empty object.
        const others = Object.entries(plugin.pagePlacements ?? {}).filter(([each]) => each !== pageId);
        const placements = preference ? [...others, [pageId, preference] as const] : others;
        decide(plugin, { pagePlacements: placements.length > 0 ? Object.fromEntries(placements) : undefined });
        return done("updated", id, `已更新「${page.title}」的入口位置`);
      }),
  };
}

export function withoutPackage({ package: _, ...plugin }: Plugin): InstalledPlugin {
  return plugin;
}

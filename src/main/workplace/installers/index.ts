/** Official installers of programs that agents need: downloaded, checked, and opened for the person to click through. */
import { stat } from "node:fs/promises";
import { resolve } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import { hashFile, isWithin, realpath } from "@riziro/storage/files";
import type { InstallerEntry, InstallerManifest, InstallerProgress } from "@riziro/shared/messages";
import { downloadInstaller } from "./download";
import { createInstallerManifest, type ManifestPorts } from "./manifest";

interface InstallersPorts extends ManifestPorts {
  folder: string;
  openPath(path: string): Promise<void>;
}

/** What pages recognise a cancelled download by. */
const CANCELLED = "cancelled";

/**
 * Downloading and launching meet in the checked map: a download records its checksum there, and a
 * launch is refused without such a record. The map lives in memory only, so an installer left in
 * the folder by an earlier run has to be downloaded again before it can be opened.
 */
export function createInstallers(ports: InstallersPorts) {
  const fetchInstallerManifest = createInstallerManifest(ports);
  const underWay = new Map<string, AbortController>();
  /** Checksums of what was downloaded and found right, by path. Nothing else is ever started. */
  const checked = new Map<string, string>();

  async function download(entry: InstallerEntry, key: string, onProgress: (progress: InstallerProgress) => void) {
    const cancel = new AbortController();
    underWay.set(key, cancel);
    try {
      const done = await downloadInstaller(entry, {
        http: ports.http(),
        folder: ports.folder,
        signal: cancel.signal,
        onProgress: (progress) => onProgress({ key, ...progress }),
      });
      // Stored under the real path because launch looks it up that way; with a linked folder the
      // two would otherwise not match.
      checked.set(await realpath(done.filePath), done.sha256);
      return done;
    } finally {
      // A second download with the same key replaces the controller of the first. When the first
      // ends, it must not remove the one that is still in use.
      if (underWay.get(key) === cancel) underWay.delete(key);
    }
  }

  async function launch(filePath: string): Promise<void> {
    const path = await validateInstallerPath(filePath, ports.folder);
    const real = await realpath(path);
    // Hashes the file again at each launch, so one that changed since its download is refused. A
    // file that was not downloaded has no record, and undefined equals no hash.
    if (checked.get(real) !== (await hashFile(real))) throw new Error("安装包没有通过校验，已拒绝启动。请重新下载");
    await ports.openPath(real);
  }

  return {
    fetchInstallerManifest,
    download,
    launch,
    cancel: (key: string) => underWay.get(key)?.abort(new Error(CANCELLED)),
    isDownloading: () => underWay.size > 0,
    /** At quit: nobody waits for them any more. */
    close: () => underWay.forEach((cancel) => cancel.abort(new Error(CANCELLED))),

    registerHandlers(messages: PageMessages): void {
      messages.handle("installer:manifest", () => fetchInstallerManifest());
      // The page only names an installer. Its address and checksum come from the manifest fetched
      // here, so a page cannot bring its own.
      messages.handle("installer:download", async ({ window }, { id, arch, platform }) => {
        const entry = findInstallerEntry(await fetchInstallerManifest(), id, arch, platform);
        if (!entry) throw new Error(`未找到安装包：id=${id}, arch=${arch}`);
        // The window may have been closed while the manifest was being fetched.
        if (window.isClosed) throw new Error("发起下载的窗口已关闭");
        // The key, such as "nodejs:x64", comes back with each progress message and is what
        // installer:cancel expects.
        return download(entry, `${id}:${arch}`, (progress) => window.send("installer:progress", progress));
      });
      messages.handle("installer:cancel", (_, key) => underWay.get(key)?.abort(new Error(CANCELLED)));
      messages.handle("installer:launch", (_, filePath) => launch(filePath));
    },
  };
}

/**
 * The first match wins, so the order of the manifest decides between entries with the same id,
 * arch and platform.
 */
export function findInstallerEntry(
  { installers }: InstallerManifest,
  id: string,
  arch: string,
  platform: string = process.platform,
): InstallerEntry | undefined {
  return installers.find((entry) => entry.id === id && entry.arch === arch && entry.platform === platform);
}

/** Whatever a page names, only a file in our own folder is started. */
async function validateInstallerPath(filePath: unknown, folder: string): Promise<string> {
  // The path can come from a page, so its type is checked at run time as well.
  if (typeof filePath !== "string" || !filePath || filePath.includes("\0")) {
    throw new Error("安装包路径无效：路径为空或包含非法字符");
  }
  const path = resolve(filePath);
  const found = await stat(path).catch(() => undefined);
  if (!found) throw new Error(`安装包不存在：${path}`);
  if (found.isDirectory()) throw new Error(`安装包路径指向目录，已拒绝启动：${path}`);
  if (!found.isFile()) throw new Error(`安装包路径不是常规文件，已拒绝启动：${path}`);
  // Both sides are resolved, so a link that lies in the folder but leads elsewhere is judged by
  // its target.
  const reals = await Promise.all([realpath(folder), realpath(path)]).catch(() => undefined);
  if (!reals) throw new Error(`安装包路径无法解析：${path}`);
  const [realFolder, real] = reals;
  if (real === realFolder || !isWithin(realFolder, real)) {
    throw new Error(`安装包路径不在安装包缓存目录内，已拒绝启动：${path}`);
  }
  return path;
}

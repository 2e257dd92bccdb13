/** Hands files to the system: to their default application, or to the file manager. */
import { chmod, copyFile, open, stat } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import type { PageMessages, SystemServices } from "@riziro/desktop";
import { flushAll } from "@riziro/storage/files";
import type { SystemApplication } from "@riziro/shared/messages";
import type { FilesPorts } from "./ports";
import type { PathFinder } from "./path-finder";
import { refuse, type Reach } from "./reach";

/** To open one of these is to run it, and an agent or a clone may have put it there. */
const STARTED_WHEN_OPENED: Partial<Record<NodeJS.Platform, RegExp>> = {
  linux: /\.(desktop|appimage|jar|run|exe|msi|flatpakref)$/i,
  darwin: /\.(app|command|tool|terminal|workflow|action|pkg|mpkg|jar|scpt|webloc|inetloc|fileloc|prefpane)$/i,
  win32:
    /\.(exe|com|bat|cmd|ps1|ms[ip]|msix(bundle)?|appx(bundle)?|appinstaller|scr|pif|lnk|url|hta|cpl|msc|reg|jar|jnlp|jse?|vb[se]?|ws[cfh]|sct|py[wz]?|pyzw|sh|chm|scf|application|appref-ms|settingcontent-ms|diagcab|gadget|xll|accde|[am]de)[. ]*$/i,
};
/**
 * Matched against hex digits, two for each byte: the first alternative needs two bytes, the others
 * all four that are read.
 */
const PROGRAM_BEGINNING = /^(2321|7f454c46|cffaedfe|cafebabe)/;

/** On some disks every file counts as executable, so its beginning decides. */
async function isProgram(path: string): Promise<boolean> {
  // The name is tried first and settles the matter without touching the disk. A platform that has
  // no pattern goes straight on to the mode.
  if (STARTED_WHEN_OPENED[process.platform]?.test(path)) return true;
  const found = await stat(path);
  // Any one execute bit is enough: 0o755 & 0o111 is 0o111, while 0o644 & 0o111 is 0 and ends here.
  // A folder ends here too, unless its name has matched above.
  if (!found.isFile() || !(found.mode & 0o111)) return false;
  const file = await open(path);
  // A file shorter than four bytes leaves zeros at the end of the buffer, so an empty one gives
  // "00000000" and does not match. The handle is closed even when the read fails.
  const { buffer } = await file.read(Buffer.alloc(4), 0, 4, 0).finally(() => file.close());
  return PROGRAM_BEGINNING.test(buffer.toString("hex"));
}

/** With its default application. What would run is only shown in its folder. */
export async function openOrReveal(
  system: Pick<SystemServices, "openPath" | "showInFolder">,
  path: string,
): Promise<"opened" | "revealed"> {
  // Must be settled before the system is asked for anything: if the check fails, the error goes to
  // the caller and nothing is opened.
  const isRun = await isProgram(path);
  await (isRun ? system.showInFolder(path) : system.openPath(path));
  return isRun ? "revealed" : "opened";
}

export function registerOpening(
  messages: PageMessages,
  { desktop, homeDir }: FilesPorts,
  reach: Reach,
  find: PathFinder,
): void {
  // Holds promises, not answers, so that two questions about one kind of file share a single
  // lookup. Entries stay for as long as the handlers do.
  const applications = new Map<string, Promise<SystemApplication | null>>();

  // Turns what a page sent into the real path of something that exists, or throws. The handlers
  // must go on with this answer, since the given path may be relative or a link. It uses the
  // finder it was given and does no search by name of its own.
  async function existing(path: unknown, access?: unknown): Promise<string> {
    const found = await find(path, access);
    if (!found) throw new Error("打开路径无效，必须是绝对路径");
    const real = (await reach.shownPath(found)) ?? refuse(found);
    // `shownPath` also answers for what does not exist, so existence needs a check of its own.
    if (!(await stat(real).catch(() => undefined))) throw new Error("文件或文件夹已不存在");
    return real;
  }

  const openFile = async (path: unknown, access?: unknown) =>
    openOrReveal(desktop.system, await existing(path, access));
  const show = async (path: unknown, access?: unknown) => desktop.system.showInFolder(await existing(path, access));

  messages.handle("file:save-copy", async ({ window }, path, access) => {
    const source = await existing(path, access);
    const suggestedPath = join(homeDir, basename(source));
    const target = await desktop.dialogs.saveFile({ window, title: "保存文件", suggestedPath });
    // Without a target nothing is written and the page gets false.
    if (target) {
      // `copyFile` replaces a file that is already at the target, which here is the place that the
      // dialog returned.
      await copyFile(source, target);
      // Copies that we give out are read-only.
      await chmod(target, (await stat(source)).mode | 0o600);
      await flushAll(target);
    }
    return Boolean(target);
  });
  messages.handle("shell:scan-editors", desktop.system.installedEditors);
  messages.handle("shell:system-open-file", async (_, path, appName, access) => {
    // Without an application the file may end up "revealed" instead of opened; with a named editor
    // the answer is "opened", as nothing is run by its own name there.
    if (!appName) return openFile(path, access);
    // A page never names a program of its own.
    const editor = (await desktop.system.installedEditors()).find(({ name }) => name === appName);
    if (!editor) throw new Error(`没有找到应用：${appName}`);
    await desktop.system.openInEditor(editor, await existing(path, access));
    return "opened";
  });
  messages.handle("agent:show-attached-in-folder", (_, path, access) => show(path, access));
  messages.handle("shell:show-item-in-folder", (_, path, candidateBasePaths) => show(path, { candidateBasePaths }));

  messages.handle("shell:get-default-app-for-file", async (_, path, access) => {
    // A question about an application is no reason for an error on the page: a path that is
    // refused or gone just gives null.
    const real = await existing(path, access).catch(() => undefined);
    if (!real) return null;
    // "A.PDF" and "b.pdf" share the key ".pdf", and the first of them asked about answers for
    // both. "Makefile" has no extension and is kept under its own path.
    const key = extname(real).toLowerCase() || real;
    if (!applications.has(key)) {
      const lookup = desktop.system.defaultApplicationFor(real).catch((error) => {
        console.warn("[DefaultApp] 查询失败:", error);
      });
      applications.set(
        key,
        lookup.then((application) => application ?? null),
      );
    }
    return applications.get(key)!;
  });
}

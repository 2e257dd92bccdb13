/*
 * Connects the messages of pages to the library that reads skins and the installer that changes
 * them. A path takes two messages: selecting opens a dialog and remembers what was picked, and a
 * later install is refused unless its path is among those remembered. When an install, a deletion
 * or a refresh has changed what there is, skins:changed goes out to the windows.
 */
import { mkdir } from "node:fs/promises";
import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import type { SkinInstallResult } from "@riziro/shared/messages";
import { skinRefused, type SkinInstaller } from "./install";
import type { SkinLibrary } from "./library";

interface SkinHandlerPorts {
  desktop: Pick<DesktopRuntime, "messages" | "dialogs" | "system">;
  library: SkinLibrary;
  installer: SkinInstaller;
  userDirectory: string;
  templateDirectory: string;
  /** A skin is gone that somebody may be wearing. */
  deleted(id: string): void;
}

export function registerSkinHandlers(ports: SkinHandlerPorts): void {
  const { desktop, library, installer, userDirectory, templateDirectory, deleted } = ports;
  const { messages, dialogs, system } = desktop;

  /** What a person has picked. A page alone never decides what is read. */
  const chosenPaths = new Set<string>();

  async function choose(window: DesktopWindow, options: Parameters<typeof dialogs.openFiles>[0]) {
    // An empty pick becomes null. The page gets that answer, but nothing is remembered for it.
    const [path = null] = await dialogs.openFiles({ window, ...options });
    if (path !== null) chosenPaths.add(path);
    return path;
  }
  async function install(
    kind: "installZip" | "installFolder",
    path: string,
    replace: boolean,
  ): Promise<SkinInstallResult> {
    // The same string must come back that the dialog gave. It stays in the set after use, so one
    // pick can be sent again with replace after a conflict.
    if (!chosenPaths.has(path)) return skinRefused(kind === "installZip" ? "无效 ZIP 路径" : "无效文件夹路径");
    // A page's value has its type only on paper, so anything but a real true counts as no.
    const outcome = await installer[kind](path, replace === true);
    if (outcome.ok) messages.sendToAll("skins:changed", {});
    return outcome;
  }

  messages.handle("skins:get-list", library.list);
  messages.handle("skins:get-css", (_, id) => library.loadCss(id));
  messages.handle("skins:get-preview", (_, id) => library.previewOf(id));
  messages.handle("skins:refresh", async ({ window }) => {
    // Without this the list below would be the one already held in memory.
    library.forget();
    const list = await library.list();
    // Who asked has the answer.
    messages.sendToOthers(window, "skins:changed", {});
    return list;
  });

  messages.handle("skins:select-zip", ({ window }) =>
    choose(window, { title: "导入皮肤 ZIP", filters: [{ name: "皮肤包", extensions: ["zip"] }] }),
  );
  messages.handle("skins:select-folder", ({ window }) =>
    choose(window, { title: "导入皮肤文件夹", directories: true }),
  );
  messages.handle("skins:install-zip", (_, path, replace) => install("installZip", path, replace));
  messages.handle("skins:install-folder", (_, path, replace) => install("installFolder", path, replace));
  messages.handle("skins:delete-user", async (_, id) => {
    const outcome = await installer.remove(id);
    if (outcome.ok) {
      // Called before the windows hear of the deletion, so that the theme no longer names the skin
      // when they react.
      deleted(id);
      messages.sendToAll("skins:changed", { deletedId: id });
    }
    return outcome;
  });

  messages.handle("skins:open-user-folder", async () => {
    // Before the first install there may be no such folder to open. With recursive, one that
    // exists already is no error.
    await mkdir(userDirectory, { recursive: true, mode: 0o700 });
    await system.openPath(userDirectory);
  });
  messages.handle("skins:open-template-folder", () => system.openPath(templateDirectory));
}

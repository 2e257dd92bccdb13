import { homedir } from "node:os";
import { basename, join } from "node:path";
import { copyFile } from "node:fs/promises";
import type { DesktopRuntime } from "@riziro/desktop";
import { flushAll, resolveInside } from "@riziro/storage/files";

/** What ships with the program and is meant for the person, such as logos for their bots, where they want to have it. */
export function registerShippedFiles(
  { messages, dialogs }: Pick<DesktopRuntime, "messages" | "dialogs">,
  directory: string,
) {
  messages.handle("chat:save-resource-file-as", async ({ window }, path, name) => {
    const source = resolveInside(directory, path);
    const suggestedPath = join(homedir(), basename(name || path));
    const target = await dialogs.saveFile({ window, title: "保存文件", suggestedPath });
    if (target === undefined) return false;
    await copyFile(source, target);
    await flushAll(target);
    return true;
  });
}

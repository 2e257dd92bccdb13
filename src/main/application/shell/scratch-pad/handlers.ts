/*
 * Connects pages to the scratch pad and lets them export its text as a file. Loading and saving go
 * straight to the pad, while an export takes two calls: the dialog call notes the chosen path, and
 * the export call accepts only noted paths.
 */
import { homedir } from "node:os";
import { basename, join, resolve } from "node:path";
import type { DesktopRuntime } from "@riziro/desktop";
import { atomicWriteFile } from "@riziro/storage/files";
import type { ScratchPad } from "./scratch-pad";

export function registerScratchPadHandlers({ messages, dialogs }: DesktopRuntime, scratchPad: ScratchPad): void {
  /** The files that a person chose: a page alone never decides where something is written. */
  const chosenPaths = new Set<string>();

  function save(text: unknown, base: unknown): boolean {
    try {
      if (typeof text !== "string") throw new Error("no text");
      // Without a text as `base` the pad merges nothing and the new text replaces the stored one.
      scratchPad.save(text, typeof base === "string" ? base : undefined);
      return true;
    } catch (error) {
      console.error("[ScratchPad] 保存失败:", error);
      return false;
    }
  }

  messages.handle("scratch-pad:load", () => {
    try {
      return scratchPad.load();
    } catch (error) {
      console.error("[ScratchPad] 加载失败:", error);
      // Thrown on, so that a page can tell an unreadable pad from an empty one.
      throw error;
    }
  });
  messages.handle("scratch-pad:save", (_, text, base) => save(text, base));
  messages.handleSync("scratch-pad:save-sync", (_, text, base) => save(text, base));

  messages.handle("scratch-pad:choose-export-path", async ({ window }, name) => {
    const path = await dialogs.saveFile({
      window,
      title: "导出 Scratch Pad 为 Markdown",
      suggestedPath: join(homedir(), basename(name || "Scratch Pad.md")),
      filters: [
        { name: "Markdown", extensions: ["md"] },
        { name: "所有文件", extensions: ["*"] },
      ],
    });
    if (path === undefined) return null;
    chosenPaths.add(path);
    return path;
  });
  messages.handle("scratch-pad:export", async (_, markdown, folder, name) => {
    // A page may send the whole path as `folder`, or both apart: "/home/a" and "x.md" give
    // "/home/a/x.md". Resolving comes before the check, so ".." cannot slip past the comparison.
    const path = resolve(folder, name ?? "");
    if (!chosenPaths.has(path)) throw new Error("请先选择导出位置");
    await atomicWriteFile(path, markdown, 0o644);
    console.info("[ScratchPad] 已导出:", path);
    return path;
  });
}

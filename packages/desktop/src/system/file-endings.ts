import { existsSync } from "node:fs";
import { basename, extname } from "node:path";
import type { Dialogs } from "../runtime";

/** Few people type an ending, and a file without one opens in nothing: it gets that of the suggested name. */
export function withFileEndings(dialogs: Dialogs): Dialogs {
  return {
    ...dialogs,
    async saveFile(options) {
      const chosen = await dialogs.saveFile(options);
      const ending = extname(options.suggestedPath ?? "");
      if (!chosen || !ending || hasEnding(chosen) || chosen.toLowerCase().endsWith(ending)) return chosen;
      const path = chosen + ending;
      // The dialog has asked only about the name that was typed.
      if (!existsSync(path)) return path;
      const answer = await dialogs.showMessage({
        ...(options.window && { window: options.window }),
        kind: "warning",
        title: "文件已存在",
        text: `“${basename(path)}”已经存在，要替换它吗？`,
        buttons: ["替换", "取消"],
        defaultButton: 1,
      });
      return answer === 0 ? path : undefined;
    },
  };
}

/** "计划 v1.2" has none. */
const hasEnding = (path: string) => /^\.(?=\w*[a-z])\w{1,10}$/i.test(extname(path));

/** Files that the person chooses for a plugin. It gets their text, and never learns where they lie. */
import { stat } from "node:fs/promises";
import { basename } from "node:path";
import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import { messageOf } from "@riziro/shared";
import * as z from "zod";
import type { OperationFamily } from "./operation";
import type { Person } from "./person";
import { failedBecause } from "./plugin-host-error";

export interface AttachmentPorts {
  dialogs: Pick<DesktopRuntime["dialogs"], "openFiles">;
  mainWindow(): DesktopWindow | undefined;
  /** What it throws is a sentence. */
  extractText(path: string): Promise<string>;
  person: Pick<Person, "ask">;
}

const EXTENSIONS = ["txt", "md", "csv", "json", "pdf", "docx", "xlsx", "pptx"];
const MOST_FILES = 5;
const MOST_BYTES = 8 * 1024 * 1024;
const MOST_TEXT = 500_000;

export function attachmentOperations({
  dialogs,
  mainWindow,
  extractText,
  person,
}: AttachmentPorts): OperationFamily<"attachments.select"> {
  async function readAttachment(path: string): Promise<string> {
    const file = await stat(path);
    // The check runs before the text is extracted, so a directory or an oversized file is never
    // opened for reading. Exactly 8,388,608 bytes still passes.
    if (!file.isFile() || file.size > MOST_BYTES) throw failedBecause("附件必须是 8 MB 以内的普通文件");
    // A failed extraction names the file by its last path segment alone: "/home/me/a.pdf" becomes
    // "a.pdf：" and the reason. The full path must stay out of this message because the plugin can
    // read it.
    return extractText(path).catch((error: unknown) => {
      throw failedBecause(`${basename(path)}：${messageOf(error)}`);
    });
  }

  return {
    "attachments.select": {
      permission: "attachments.read",
      asksPerson: true,
      input: z.void(),
      async run(_, call) {
        const { signal } = call;
        const window = mainWindow();
        if (!window) throw failedBecause("主窗口未就绪");
        const paths = await person.ask(call, async () => {
          const chosen = await dialogs.openFiles({
            window,
            signal,
            multiple: true,
            title: "选择交给插件读取的附件",
            filters: [{ name: "文档和文本", extensions: EXTENSIONS }],
          });
          // An empty choice turns into undefined, and the operation then answers with an empty
          // list instead of an error.
          return chosen.length > 0 ? chosen : undefined;
        });
        if (!paths) return [];
        if (paths.length > MOST_FILES) throw failedBecause("每次最多选择 5 个附件");
        const chosen: { name: string; text: string }[] = [];
        // Counts down over all files together, in UTF-16 units. Texts of 300,000 and 200,000 leave
        // 0 and pass; one more character makes it -1, and the whole request fails without a
        // partial result.
        let room = MOST_TEXT;
        for (const path of paths) {
          // `extractText` takes no signal, so a cancelled request stops between two files, not
          // within one.
          signal.throwIfAborted();
          const text = await readAttachment(path);
          room -= text.length;
          if (room < 0) throw failedBecause("附件文本总量超过 50 万字符");
          chosen.push({ name: basename(path), text });
        }
        return chosen;
      },
    },
  };
}

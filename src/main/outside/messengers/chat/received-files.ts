/** The pictures and files of messages, from the platform into a session's folder. */
import { messageOf } from "@riziro/shared";
import { pictureTypeOf } from "@riziro/shared/conversations";
import type { HeardFile, HeardMessage, Platform } from "../platform";
import type { Desk } from "../desk";
import { TOO_LARGE } from "../media";
import type { ReceivedFile } from "./waiting-files";

/**
 * Brings in a message's files in two steps that the caller joins. `receive` downloads them one
 * after another and holds their bytes in memory, and `save` hands those bytes to the desk for a
 * session and returns the text block that lists where they lie. Between the two nothing is
 * written, so the session need not be known while downloading.
 */
interface ReceivingParts {
  source: Platform["source"];
  say(chatId: string, text: string): Promise<void>;
  log(text: string): void;
}

export function createReceiving({ source, say, log }: ReceivingParts) {
  async function load({ kind, name, load }: HeardFile, messageId: string): Promise<ReceivedFile> {
    const data = await load();
    // The bytes decide the ending, not the sender: `image/png` gives `png`, while `image/jpeg` and
    // anything unrecognised give `jpg`. Only pictures use it; other files keep their name.
    const extension = (pictureTypeOf(data) ?? "image/jpeg").slice("image/".length).replace("jpeg", "jpg");
    return { kind, data, messageId, name: kind === "image" ? `${source}-${name}.${extension}` : name };
  }

  return {
    /** What does not come is told, and the rest goes on. */
    async receive({ id, chatId, files }: Pick<HeardMessage, "id" | "chatId" | "files">): Promise<ReceivedFile[]> {
      const received: ReceivedFile[] = [];
      for (const file of files) {
        try {
          received.push(await load(file, id));
        } catch (error) {
          const what = file.kind === "image" ? "一张图片" : "一个文件";
          const reason = messageOf(error);
          log(`${what}下载失败: ${reason}`);
          // The chat learns the reason only when it is the size; other reasons stay in the log.
          await say(chatId, `⚠️ ${what}${reason === TOO_LARGE ? TOO_LARGE : "下载失败"}，已跳过`);
        }
      }
      return received;
    },
    /** The lines by which the agent, and whoever reads the session, finds them. */
    async save(desk: Desk, sessionId: string, files: readonly ReceivedFile[]): Promise<string> {
      if (files.length === 0) return "";
      const dropped = files.map(({ name: filename, data }) => ({ filename, data }));
      const saved = await desk.saveFiles(sessionId, dropped);
      // Names come from what the desk returns, so each stands beside its own path.
      const lines = saved.map(({ filename, targetPath }) => `- ${filename}: ${targetPath}`);
      return `<attached_files>\n${lines.join("\n")}\n</attached_files>`;
    },
  };
}

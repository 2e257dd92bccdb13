/** Files that a person gives to an agent. They never take the place of what is there. */
import { open, rm, type FileHandle } from "node:fs/promises";
import { join, win32 } from "node:path";
import { errorCode } from "@riziro/session-store/files";
import { MAX_ATTACHMENT_SIZE } from "@riziro/shared/limits";
import type { DroppedFile, SavedFile } from "@riziro/shared/messages";

export async function saveFiles(
  folder: string,
  files: DroppedFile[],
  isReserved = (_name: string) => false,
): Promise<SavedFile[]> {
  const isWhole = Array.isArray(files) && files.every(isDroppedFile);
  if (!isWhole) throw new Error("要保存的文件不完整，请重试");
  const saved: SavedFile[] = [];
  for (const { filename, data } of files) {
    const size = typeof data === "string" ? data.length * 0.75 : data.length;
    if (size > MAX_ATTACHMENT_SIZE) {
      console.warn(`[Agent 服务] 文件超过 100MB 限制，跳过: ${filename} (预估 ${(size / 2 ** 20).toFixed(1)}MB)`);
      continue;
    }
    const name = plainName(filename);
    if (name !== filename) console.warn(`[Agent 服务] 文件名包含非法路径字符，已净化: ${filename} → ${name}`);
    saved.push(
      await saveUnderFreeName(
        folder,
        isReserved(name) ? `_${name}` : name,
        typeof data === "string" ? Buffer.from(data, "base64") : data,
      ),
    );
  }
  return saved;
}

const isDroppedFile = (file: DroppedFile | undefined) =>
  typeof file?.filename === "string" && (typeof file.data === "string" || file.data instanceof Uint8Array);

/** This form of `basename` knows both kinds of separator. A line break would forge a line in a list of attached files. */
function plainName(filename: string): string {
  const name = win32.basename(filename).replace(/\p{Cc}/gu, "_");
  return /^\.*$/.test(name) ? "file" : name;
}

async function saveUnderFreeName(folder: string, name: string, bytes: Uint8Array): Promise<SavedFile> {
  const dot = name.lastIndexOf(".");
  const [stem, extension] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ""];
  for (let count = 0; ; count++) {
    const filename = count === 0 ? name : `${stem}-${count}${extension}`;
    const targetPath = join(folder, filename);
    const file = await createNew(targetPath);
    if (!file) continue;
    try {
      await file.writeFile(bytes).finally(() => file.close());
    } catch (error) {
      await rm(targetPath, { force: true });
      throw error;
    }
    console.info(`[Agent 服务] 文件已保存: ${targetPath} (${bytes.length} bytes)`);
    return { filename, targetPath };
  }
}

/** Undefined when the name is taken, also by a link that leads nowhere. */
async function createNew(path: string): Promise<FileHandle | undefined> {
  try {
    return await open(path, "wx");
  } catch (error) {
    if (errorCode(error) === "EEXIST") return undefined;
    throw error;
  }
}

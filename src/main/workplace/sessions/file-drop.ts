/** Files that a person gives to an agent. They never take the place of what is there. */
import { megabytes } from "@riziro/shared";
import { lstatSync } from "node:fs";
import { mkdir, open, rm, type FileHandle } from "node:fs/promises";
import { dirname, join, relative, win32 } from "node:path";
import { portableName } from "@riziro/storage/archives";
import { errorCode, fittingName, flushFolder } from "@riziro/storage/files";
import { MAX_ATTACHMENT_SIZE } from "@riziro/shared/limits";
import type { DroppedFile, SavedFile, SessionFileDrop } from "@riziro/shared/messages";
import { assertSafePathSegment } from "@riziro/shared/paths";

/**
 * Files are saved one after another, and the answer keeps their order. A failure rejects the whole
 * call, but what was saved before it stays on the disk. `isReserved` guards only names directly in
 * `folder`, not those further down.
 */
export async function saveFiles(
  folder: string,
  { files, into }: Pick<SessionFileDrop, "files" | "into">,
  isReserved = (_name: string) => false,
): Promise<SavedFile[]> {
  // Checked for the whole list first, so one broken entry stops the call before anything is
  // written.
  const isWhole = Array.isArray(files) && files.every(isDroppedFile);
  if (!isWhole) throw new Error("要保存的文件不完整，请重试");
  const saved: SavedFile[] = [];
  const freeName = (name: string) => (isReserved(name) ? `_${name}` : name);
  // From the name as sent to the folder made for it. If "src" is taken and becomes "src-1", the
  // next file from "src" joins it there instead of opening "src-2".
  const newFolders = new Map<string, string>();
  const begun = into === undefined ? undefined : begunFolder(folder, into, isReserved);
  async function folderFor([top, ...inner]: string[]): Promise<string> {
    if (top === undefined) return folder;
    // With `into`, the folder already begun stands in for whatever top name a file brings.
    const own = begun ?? newFolders.get(top) ?? (await createFolder(folder, freeName(plainName(top))));
    newFolders.set(top, own);
    const place = join(own, ...inner.map(plainName));
    await mkdir(place, { recursive: true });
    return place;
  }
  for (const { filename, data, folders = [], isExecutable } of files) {
    // Four base64 characters carry three bytes, so the size is estimated before anything is
    // decoded. Padding can make it up to two bytes too high.
    const size = typeof data === "string" ? data.length * 0.75 : data.length;
    if (size > MAX_ATTACHMENT_SIZE) {
      console.warn(`[Agent 服务] 文件超过 100MB 限制，跳过: ${filename} (预估 ${megabytes(size)}MB)`);
      continue;
    }
    const name = plainName(filename);
    if (name !== filename) console.warn(`[Agent 服务] 文件名包含非法路径字符，已净化: ${filename} → ${name}`);
    const bytes = typeof data === "string" ? Buffer.from(data, "base64") : data;
    // The folder is made only after the size check, so a file that is skipped leaves no empty
    // folder behind.
    const targetPath = await saveUnderFreeName(
      await folderFor(folders),
      folders.length > 0 ? name : freeName(name),
      bytes,
      isExecutable ? 0o777 : 0o666,
    );
    saved.push({ filename: relative(folder, targetPath), targetPath });
  }
  // Whoever is told that a file was saved may delete their own copy of it.
  for (const each of new Set(saved.map(({ targetPath }) => dirname(targetPath)))) await flushFolder(each);
  return saved;
}

function begunFolder(folder: string, name: string, isReserved: (name: string) => boolean): string {
  const path = join(folder, assertSafePathSegment(name, "文件夹"));
  // `lstatSync` does not follow links, so a link put in the folder's place is refused, even one
  // that leads to a folder.
  if (isReserved(name) || !lstatSync(path, { throwIfNoEntry: false })?.isDirectory()) {
    throw new Error(`文件夹「${name}」已经不在那里，其余文件没有保存`);
  }
  return path;
}

const isDroppedFile = (file: DroppedFile | undefined) =>
  typeof file?.filename === "string" &&
  (typeof file.data === "string" || file.data instanceof Uint8Array) &&
  (file.folders ?? []).every((name) => typeof name === "string");

/** This form of `basename` knows both kinds of separator. A line break would forge a line in a list of attached files. */
function plainName(filename: string): string {
  const name = fittingName(win32.basename(filename).replace(/\p{Cc}/gu, "_"));
  // Joined to a folder, "" or "." would mean the folder itself and ".." its parent.
  if (/^\.*$/.test(name)) return "file";
  // Phones send names that Windows takes for a device, or for a part of another file.
  return process.platform === "win32" ? portableName(name) : name;
}

/** "a.txt", "a-1.txt" and so on, until one is nobody's yet. */
async function createUnderFreeName<Made>(name: string, create: (name: string) => Promise<Made>): Promise<Made> {
  // A dot at the very start begins no extension: ".env" is followed by ".env-1", while "a.tar.gz"
  // is followed by "a.tar-1.gz".
  const dot = name.lastIndexOf(".");
  const [stem, extension] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ""];
  for (let count = 0; ; count++) {
    try {
      return await create(count === 0 ? name : `${stem}-${count}${extension}`);
    } catch (error) {
      // Taken, perhaps by a link that leads nowhere.
      if (errorCode(error) !== "EEXIST") throw error;
    }
  }
}

const createFolder = (parent: string, name: string): Promise<string> =>
  createUnderFreeName(name, async (free) => {
    // Not recursive on purpose: with that option an existing folder would raise no EEXIST, and its
    // contents would be mixed with the new ones.
    await mkdir(join(parent, free));
    return join(parent, free);
  });

async function saveUnderFreeName(folder: string, name: string, bytes: Uint8Array, mode: number): Promise<string> {
  const [targetPath, file] = await createUnderFreeName(name, async (free): Promise<[string, FileHandle]> => {
    const path = join(folder, free);
    // "wx" looks for the name and takes it in one step, so two saves at once cannot both get it.
    return [path, await open(path, "wx", mode)];
  });
  try {
    try {
      await file.writeFile(bytes);
      await file.sync();
    } finally {
      // Closing comes before the outer catch, so the file is removed with no handle open, and a
      // failed close counts as a failed save.
      await file.close();
    }
  } catch (error) {
    await rm(targetPath, { force: true });
    throw error;
  }
  console.info(`[Agent 服务] 文件已保存: ${targetPath} (${bytes.length} bytes)`);
  return targetPath;
}

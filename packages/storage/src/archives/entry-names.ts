/** Names inside an archive become paths on any system, whoever has written it. */
import { posix, win32 } from "node:path";
import { anySpelling } from "../files";

/** Among the flags of an entry. */
export const NAME_IS_UTF8 = 2048;
// eslint-disable-next-line no-control-regex -- no system's file names have them
const FORBIDDEN = /[<>:"|?*\u0000-\u001f]/;
const DEVICE = /^(con|prn|aux|nul|com[1-9¹²³]|lpt[1-9¹²³])[. ]*$/i;

/** Nothing of the archive is used. */
export class ArchiveRefusal extends Error {
  override name = "ArchiveRefusal";

  constructor(
    readonly fault: "name" | "link" | "duplicate" | "content",
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

const segmentsOf = (name: string) => name.split(/[\\/]/).filter(Boolean);
const faultOf = (segment: string): string | undefined => {
  if (!segment.isWellFormed()) return "不是 UTF-8 的字符";
  if (FORBIDDEN.test(segment)) return "Windows 非法路径字符";
  if (/[. ]$/.test(segment)) return "Windows 尾随点或空格";
  if (DEVICE.test(segment.split(".")[0]!)) return "Windows 保留设备名";
  return undefined;
};

/** Throws for a name that could lead out of the folder, or that some system cannot have. */
export function checkEntryName(name: string): void {
  if (!name) throw new ArchiveRefusal("name", "迁移文件包含空路径条目，已拒绝解压");
  const segments = segmentsOf(name);
  const leadsOut = posix.isAbsolute(name) || win32.isAbsolute(name) || name.includes("\0");
  if (leadsOut || segments.length === 0 || segments.some((segment) => segment === "." || segment === "..")) {
    throw new ArchiveRefusal("name", `迁移文件包含非法路径，已拒绝解压: ${name}`);
  }
  const fault = segments.map(faultOf).find(Boolean);
  if (fault) throw new ArchiveRefusal("name", `迁移文件包含 ${fault}，已拒绝解压: ${name}`);
}

/** The name for a file that is called what other systems do not allow; the same when they do. */
export function portableName(name: string): string {
  const segments = name.split("/").map((segment) => {
    // A backslash is a letter like any other on some systems.
    if (!faultOf(segment) && !segment.includes("\\")) return segment;
    return `_${segment.replace(/[<>:"|?*\\\p{Cc}\p{Surrogate}]/gu, "_").replace(/[. ]+$/, "_")}`;
  });
  return segments.join("/");
}

/**
 * Gives files and folders names that every system can have, all of them side by side. Each file is asked for once; a
 * folder's name stays the same for all that lies in it.
 */
export function createPortableNames(): (path: string) => string {
  const folders = new Map<string, string>();
  const taken = new Set<string>();

  function freeNameFor(path: string): string {
    const { dir, base } = posix.parse(path);
    const parent = dir && folderOf(dir);
    const { name, ext } = posix.parse(portableName(base));
    for (let count = 1; ; count++) {
      const free = posix.join(parent, count === 1 ? `${name}${ext}` : `${name}-${count}${ext}`);
      const key = anySpelling(free);
      if (taken.has(key)) continue;
      taken.add(key);
      return free;
    }
  }
  function folderOf(path: string): string {
    const known = folders.get(path) ?? freeNameFor(path);
    folders.set(path, known);
    return known;
  }
  return freeNameFor;
}

/** Chinese systems have long written names in their own encoding, without saying so. */
export function decodeEntryName(raw: Buffer, flags: number): string {
  if (flags & NAME_IS_UTF8) return raw.toString();
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(raw);
  } catch {
    return new TextDecoder("gbk").decode(raw);
  }
}

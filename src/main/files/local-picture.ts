/*
 * Reads one picture for a session and returns its bytes, name and type. The path is resolved to
 * the real file first, and reach, size and content are judged on that file, each failure with its
 * own message.
 */
import { readFile, realpath, stat } from "node:fs/promises";
import { basename, resolve } from "node:path";
import { pictureTypeOf } from "@riziro/shared/conversations";
import type { LocalPicture } from "./interface";
import type { Reach } from "./reach";

const MOST_BYTES = 20 * 1024 * 1024;

export function createPictureReader(reach: Pick<Reach, "work">) {
  return async (path: string, { sessionId, cwd }: { sessionId: string; cwd: string }): Promise<LocalPicture> => {
    const wanted = path.trim();
    if (!wanted) throw new Error("图片路径不能为空");
    // An absolute path ignores `cwd`. Links are resolved here so that the reach check below sees
    // the target and not the link.
    const real = await realpath(resolve(cwd, wanted)).catch(() => undefined);
    const file = real && (await stat(real).catch(() => undefined));
    if (!file) throw new Error(`图片文件不存在或无法访问: ${wanted}`);
    if (!file.isFile()) throw new Error("图片路径必须指向普通文件");
    // An absolute path can be found although `cwd` is gone; that case ends here.
    if (!(await stat(cwd).catch(() => undefined))) throw new Error("当前会话工作目录不存在或不可访问");
    const { realInside } = await reach.work({ sessionId });
    if (!(await realInside(real))) throw new Error("图片路径不在当前会话或用户已授权目录内");
    // Checked before reading, so an oversized file is not loaded. Exactly 20 MiB still passes.
    if (file.size > MOST_BYTES) throw new Error("图片超过 20MB 大小限制，无法发送");
    const bytes = await readFile(real);
    const mediaType = pictureTypeOf(bytes);
    if (!mediaType) throw new Error("不支持的图片格式；仅支持 PNG、JPEG、GIF 和 WebP");
    // The name is the one that was asked for, even if a link led to a file with another name. The
    // type comes from the bytes, not from the extension.
    return { bytes, name: basename(wanted), mediaType };
  };
}

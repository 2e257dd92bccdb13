/** Files that agents name, for what is done with them outside their own tools. */
import { readFile, stat } from "node:fs/promises";
import { basename } from "node:path";
import { realpath, writtenPath } from "@riziro/storage/files";
import { pictureTypeOf } from "@riziro/shared/conversations";
import type { LocalFile, LocalPicture } from "./interface";
import type { Reach } from "./reach";

interface AgentPlace {
  sessionId: string;
  cwd: string;
}

interface Wanted {
  /** "图片" */
  what: string;
  mostMb: number;
}

export function createLocalFileReader(reach: Pick<Reach, "work" | "shownPath">) {
  async function read(path: string, { sessionId, cwd }: AgentPlace, { what, mostMb }: Wanted): Promise<LocalFile> {
    const wanted = path.trim();
    if (!wanted) throw new Error(`${what}路径不能为空`);
    // Links are resolved before anything is checked, so a link in the session's folder that leads
    // out of it is judged by where it leads. A failure becomes undefined and ends in the sentence
    // for a missing file.
    const real = await realpath(writtenPath(cwd, wanted)).catch(() => undefined);
    const file = real && (await stat(real).catch(() => undefined));
    // Without this case the label "文件" would be doubled, as in "文件文件不存在"; "图片" gives "图片文件不存在".
    if (!file) throw new Error(`${what === "文件" ? "" : what}文件不存在或无法访问: ${wanted}`);
    if (!file.isFile()) throw new Error(`${what}路径必须指向普通文件`);
    if (!(await stat(cwd).catch(() => undefined))) throw new Error("当前会话工作目录不存在或不可访问");
    const { realInside } = await reach.work({ sessionId });
    if (!(await realInside(real))) throw new Error(`${what}路径不在当前会话或用户已授权目录内`);
    // The size comes from `stat`, so a file over the limit is refused before its bytes are loaded.
    // Exactly 20 MB, 20971520 bytes, still passes for a picture.
    if (file.size > mostMb * 1024 * 1024) throw new Error(`${what}超过 ${mostMb}MB 大小限制，无法发送`);
    // The name is that of the path as written: a link keeps its own name, though the bytes are its
    // target's.
    return { bytes: await readFile(real), name: basename(wanted) };
  }

  return {
    async readPicture(path: string, place: AgentPlace): Promise<LocalPicture> {
      const file = await read(path, place, { what: "图片", mostMb: 20 });
      // The bytes decide the type; the extension is not asked.
      const mediaType = pictureTypeOf(file.bytes);
      if (!mediaType) throw new Error("不支持的图片格式；仅支持 PNG、JPEG、GIF 和 WebP");
      return { ...file, mediaType };
    },
    async readFile(path: string, place: AgentPlace): Promise<LocalFile> {
      const file = await read(path, place, { what: "文件", mostMb: 30 });
      // The file leaves this computer, and keys and sign-ins do not.
      const isShown = await reach.shownPath(writtenPath(place.cwd, path.trim()));
      if (!isShown) throw new Error("这个文件可能含有密钥或登录凭据，不能发送");
      return file;
    },
  };
}

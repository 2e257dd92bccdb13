/** What a page asks about one file that a text names. A refusal is an answer, and only the log says why. */
import { constants } from "node:fs";
import { access as checkAccess, readFile, stat } from "node:fs/promises";
import { dirname } from "node:path";
import { overwriteFile } from "@riziro/agent-core/shell";
import type { PageMessages } from "@riziro/desktop";
import { decodeText, loadEncoder } from "@riziro/desktop/text-encoding";
import { assertUnchanged, atomicWriteFile, fileStamp } from "@riziro/storage/files";
import type { PathFinder } from "./path-finder";
import type { Reach } from "./reach";

/**
 * Counted in binary units: the limit of 20 lets through exactly 20971520 bytes and refuses one
 * more.
 */
const MIB = 1024 * 1024;
/** Notes hold their pictures, in full size. */
const mostMibOf = (path: string) => (/\.(?:md|markdown|mdown|mkdn)$/i.test(path) ? 150 : 20);

/**
 * Reading asks reach.shownPath and writing asks reach.pathInReach. A path can pass the first and
 * fail the second: it may be shown, but not saved to.
 */
interface TextFileParts {
  reach: Reach;
  /**
   * Saving resolves with this one and not with findMoved, so text meant for one name does not land
   * in a file found under another.
   */
  find: PathFinder;
  /** Also finds a file that has been moved. */
  findMoved: PathFinder;
  /**
   * Called without folders when the file is missing, and with its parent folder when it is there.
   */
  follow(access: unknown, ...folders: string[]): Promise<void>;
  followFile(path: string): void;
  saved(path: string): void;
}

export function registerTextFiles(messages: PageMessages, parts: TextFileParts): void {
  const { reach, find, findMoved, follow, followFile, saved } = parts;
  async function warned(message: string, path: string | undefined, real: Promise<string | undefined>) {
    if (!(await real)) console.warn(`[IPC] ${message} 拒绝越界路径:`, path);
    return real;
  }
  // The tests stop at the first that fails, and an error from the access check counts as no. The
  // answer only informs the page: file:write-text asks reach again by itself.
  const canWrite = async (real: string, access: unknown) =>
    (await reach.pathInReach(real, access)) !== undefined &&
    !(await reach.isKeptByProgram(real)) &&
    checkAccess(real, constants.W_OK).then(
      () => true,
      () => false,
    );

  messages.handle("file:describe-path", async (_, given, access) => {
    const path = await findMoved(given, access);
    const found = path && (await stat(path).catch(() => undefined));
    if (!path || !found) {
      // The file may come, or come back.
      if (path) await follow(access);
      // Existence is settled before permission, so a path that is not there is called missing and
      // not denied.
      return { kind: "missing" as const };
    }
    const real = await reach.shownPath(path);
    if (real) {
      // A folder is answered here, before anything is followed for it.
      if (found.isDirectory()) return { kind: "directory" as const, path };
      const isOutside = !(await reach.pathInReach(path, access));
      // Whoever shows it wants to hear when it changes.
      if (isOutside) followFile(real);
      else await follow(access, dirname(path));
      // The stamp is taken after the follow: the other way round, a change between the two would
      // be neither in the stamp nor reported. isMoved is set when find alone gives another path,
      // or none.
      return {
        kind: "file" as const,
        path,
        revision: fileStamp(path) ?? "",
        size: found.size,
        ...(path !== (await find(given, access)) && { isMoved: true as const }),
        ...(isOutside && { isOutside }),
      };
    }
    console.warn("[IPC] file:describe-path 拒绝越界路径:", path);
    return { kind: "denied" as const };
  });

  messages.handle("file:resolve-and-read", async (_, path, access) => {
    const meant = await findMoved(path, access);
    const real = meant && (await warned("file:resolve-and-read", meant, reach.shownPath(meant)));
    const found = real && (await stat(real).catch(() => undefined));
    // Refused, absent and not a plain file all look alike to the page: null.
    if (!real || !found || !found.isFile()) return null;
    // Size is judged before the content is read into memory. By the ending of the real path, a 100
    // MB note is read and a 100 MB log is not.
    if (found.size > mostMibOf(real) * MIB) return { content: "", omitted: "too-large" as const };
    const decoded = decodeText(await readFile(real));
    if (!decoded) return { content: "", omitted: "binary" as const };
    return {
      content: decoded.text,
      ...(decoded.isWhole && (await canWrite(real, access)) && { isWritable: true as const }),
    };
  });

  messages.handle("file:write-text", async (_, path, content, access, basedOn) => {
    // Content that is not a string leaves no path, and so ends in false below.
    const meant = typeof content === "string" ? await find(path, access) : undefined;
    const real = meant && (await warned("file:write-text", meant, reach.pathInReach(meant, access)));
    if (!real || (await reach.isKeptByProgram(real))) return false;
    const found = await stat(real).catch(() => undefined);
    if (found && !found.isFile()) return false;
    const encodeLike = await loadEncoder();
    // A file that does not exist yet counts as zero bytes, so the same checks run for new and old
    // files.
    const before = found ? await readFile(real) : new Uint8Array();
    const decoded = decodeText(before);
    if (!decoded?.isWhole) throw new Error("这个文件里有不属于任何文字的内容，保存会损坏它");
    // Throws before anything is written, when the text on disk is no longer the one the page
    // started from.
    assertUnchanged(decoded.text, basedOn);
    // The old bytes serve as the pattern for the encoding, so the size to test is known only now.
    const bytes = encodeLike(before, content);
    const most = mostMibOf(real);
    if (bytes.length > most * MIB) throw new Error(`这个文件会超过 ${most} MB，保存后就打不开了`);
    // The page keeps its draft until this has ended, so that not even a crash in between loses a word.
    await (found ? overwriteFile(real, bytes) : atomicWriteFile(real, bytes, 0o644));
    // Reached only when the write has succeeded, since a failed one throws past it.
    saved(real);
    return true;
  });
}

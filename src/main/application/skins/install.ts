/*
 * Puts skin packages into the user's folder and takes them out again, one job at a time. The ways
 * to install differ only in how they get the files; after that they share the validation, the
 * question about a conflict and the replacement of the folder. What goes wrong inside a job comes
 * back as a result with status error, not as a rejection. The library is asked which skins are
 * built in, and must forget its scan whenever the disk has changed.
 */
import { existsSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { removeFolder, replaceFolder } from "@riziro/storage/files";
import { messageOf } from "@riziro/shared";
import type { SkinInstallResult } from "@riziro/shared/messages";
import type { SkinLibrary } from "./library";
import { isSkinId } from "./manifest";
import { readPackageFolder, readPackageZip, SkinRefusal, type PackageFiles } from "./package-files";
import { validatePackage } from "./validate-package";

export type SkinInstaller = ReturnType<typeof createSkinInstaller>;

export const skinRefused = (message: string): SkinInstallResult => ({ ok: false, status: "error", message });

export function createSkinInstaller(userDirectory: string, library: SkinLibrary) {
  /** One package after the other, so that two of the same id never meet on the disk. */
  let last: Promise<unknown> = Promise.resolve();

  function inTurn(failure: string, work: () => Promise<SkinInstallResult>): Promise<SkinInstallResult> {
    // The catch comes before the promise is stored, so last does not reject and a failed job does
    // not hold up the next. Of two installs of ocean without replace, the second starts when the
    // first has written its folder, and reports a conflict.
    const mine = last.then(work).catch((error: unknown) => {
      if (error instanceof SkinRefusal) return skinRefused(error.message);
      console.error("[皮肤]", failure, error);
      return skinRefused(`${failure}：${messageOf(error)}`);
    });
    last = mine;
    return mine;
  }

  const install = (read: () => Promise<PackageFiles>, replace: boolean) =>
    inTurn("安装失败", async () => {
      // The package is read and validated in memory before anything is written, so a refused one
      // leaves no trace on the disk.
      const files = await read();
      const skin = validatePackage(files);
      // Somebody may have put a folder there by hand since the list was made.
      library.forget();
      const present = await library.find(skin.id);
      // This holds with replace too: the library lets a built-in skin win over a user's skin of
      // the same id.
      if (present?.builtin) throw new SkinRefusal("不能覆盖内置皮肤");
      const target = join(userDirectory, skin.id);
      // A folder with a broken manifest is missing from the library but would still be
      // overwritten. In that case present is undefined, and the conflict names the skin from the
      // package.
      const isThere = existsSync(target);
      if (isThere && !replace) {
        return { ok: false, status: "conflict", skin: present ?? skin, message: `皮肤「${skin.id}」已存在` };
      }
      await replaceFolder(target, async (folder) => {
        for (const [path, bytes] of files) {
          const file = join(folder, path);
          // A path such as assets/bg.png needs its folder first. For skin.css that is the folder
          // itself, which recursive accepts.
          await mkdir(dirname(file), { recursive: true });
          await writeFile(file, bytes);
        }
      });
      // The find above has filled the scan again from before the files were written, so it has to
      // go a second time.
      library.forget();
      return { ok: true, status: isThere ? "replaced" : "installed", skin, message: `已安装皮肤「${skin.name}」` };
    });

  return {
    installFiles: (files: PackageFiles, replace: boolean) => install(async () => files, replace),
    installFolder: (folder: string, replace: boolean) => install(() => readPackageFolder(folder), replace),
    installZip: (path: string, replace: boolean) => install(() => readPackageZip(path), replace),

    remove: (id: unknown) =>
      inTurn("删除失败", async () => {
        // Comes before the id is joined to a path. A valid id has only small letters, digits and
        // hyphens, so it cannot lead out of the user's folder.
        if (!isSkinId(id)) throw new SkinRefusal("无效皮肤 id");
        if ((await library.find(id))?.builtin) throw new SkinRefusal("内置皮肤不可删除");
        const folder = join(userDirectory, id);
        if (!existsSync(folder)) throw new SkinRefusal("皮肤不存在");
        await removeFolder(folder);
        library.forget();
        return { ok: true, status: "deleted", message: "皮肤已删除" };
      }),
  };
}

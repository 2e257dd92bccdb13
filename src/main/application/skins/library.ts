/** The skins on this machine: those that ship with the program, and those that the person has installed. */
import { lstat, readdir, readFile } from "node:fs/promises";
import { extname, join } from "node:path";
import type { SchemeRequest, SchemeResponse } from "@riziro/desktop";
import {
  errorCode,
  fileStamp,
  isReplacementName,
  resolveWithoutLinks,
  settleReplacements,
} from "@riziro/storage/files";
import type { SkinInfo } from "@riziro/shared/messages";
import { auditSkinCss, isAssetReference, withAssetAddresses } from "./css-audit";
import { drawPreview } from "./drawn-preview";
import { isSkinId, skinInfoOf, validateSkinManifest } from "./manifest";
import { LIMITS } from "./package-files";

interface SkinLibraryPorts {
  builtinDirectory: string;
  userDirectory: string;
  /** Under which a page loads a picture of a skin. */
  addressOf(id: string, reference: string): string;
}

export type SkinLibrary = ReturnType<typeof createSkinLibrary>;

interface InstalledSkin {
  info: SkinInfo;
  directory: string;
}

/**
 * Both the list of extensions that count as pictures and the types they are sent with. The keys
 * are in small letters and extname keeps the case, so bg.png is a picture name and bg.PNG is not.
 */
const PICTURE_TYPES: Readonly<Record<string, string>> = {
  ".png": "image/png",
  ".webp": "image/webp",
  ".svg": "image/svg+xml",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
};

export const isPictureName = (name: string): boolean => Object.hasOwn(PICTURE_TYPES, extname(name));

/**
 * The library keeps a scan of the folders, the finished style sheets by directory, and the one
 * settling of cut-off replacements. forget drops the scan only; a sheet is checked by its stamp
 * whenever it is asked for.
 */
export function createSkinLibrary({ builtinDirectory, userDirectory, addressOf }: SkinLibraryPorts) {
  let known: Promise<ReadonlyMap<string, InstalledSkin>> | undefined;
  /** What was made of a skin's style sheet, as long as it and its pictures are the same; undefined when refused. */
  const sheets = new Map<string, { stamp: string; pictures: readonly string[]; css: string | undefined }>();

  // The promise is kept, not its result, so questions that arrive during a scan wait for that one
  // instead of starting another.
  const installed = () => (known ??= findSkins());
  /** A process that was killed while it replaced a skin has left it under another name. */
  let settled: Promise<void> | undefined;

  async function findSkins(): Promise<ReadonlyMap<string, InstalledSkin>> {
    // Done once, before the first scan, and not again after forget: a later run could meet the
    // folders of a replacement that is still going on.
    settled ??= settleReplacements(userDirectory);
    await settled.catch((error: unknown) => console.warn("[皮肤] 未能整理皮肤目录:", userDirectory, error));
    const found = new Map<string, InstalledSkin>();
    // The order decides who wins. Built-in skins are entered first, so a user's folder named paper
    // is skipped when a built-in paper exists. As a Map keeps its order, they also come first in
    // the list.
    for (const root of [builtinDirectory, userDirectory]) {
      const isBuiltin = root === builtinDirectory;
      for (const name of await foldersIn(root)) {
        const info = await readSkin(join(root, name), name, isBuiltin);
        if (!info) continue;
        if (found.has(info.id)) console.warn("[皮肤] 跳过与内置同名的用户皮肤:", info.id);
        else found.set(info.id, { info, directory: join(root, name) });
      }
    }
    return found;
  }

  async function directoryOf(id: unknown): Promise<string | undefined> {
    // The directory is looked up in the scan and not put together from the id, so only a skin that
    // was found there can be read.
    return isSkinId(id) ? (await installed()).get(id)?.directory : undefined;
  }

  async function loadCss(id: unknown): Promise<string | null> {
    const directory = await directoryOf(id);
    if (directory === undefined) return null;
    const path = join(directory, "skin.css");
    try {
      const file = await lstat(path);
      // lstat describes the link itself; stat would follow it, and this test would not see one.
      if (file.isSymbolicLink()) {
        console.warn("[皮肤] skin.css 为符号链接，拒绝读取:", id);
        return null;
      }
      // One string for the sheet and its pictures together. For a skin that uses assets/bg.png, a
      // new stamp of either file makes the whole differ.
      const stampOf = (pictures: readonly string[]) =>
        [path, ...pictures.map((picture) => join(directory, picture))].map(fileStamp).join();
      const last = sheets.get(directory);
      // The pictures of the last reading are enough, because a sheet can name others only after it
      // has changed itself. A refused sheet is remembered as well, and is not read and reported
      // again until a stamp changes.
      if (last && last.stamp === stampOf(last.pictures)) return last.css ?? null;
      const pictures = new Set<string>();
      // The size is looked at first, so a file above the limit is not read into memory; exactly
      // 512 KB still passes. The byte order mark goes before the audit, so neither the audit nor a
      // page sees it.
      const css =
        file.size > LIMITS.css
          ? refuse("超过 512 KB 上限")
          : check((await readFile(path, "utf8")).replace(/^\ufeff/, ""), pictures);
      // Has to follow check, which fills the set of pictures while it rewrites the references.
      sheets.set(directory, { stamp: stampOf([...pictures]), pictures: [...pictures], css });
      return css ?? null;
    } catch (error) {
      // A skin without a style sheet is no error worth a line in the log; the answer is null all
      // the same.
      if (errorCode(error) !== "ENOENT") console.error("[皮肤] 读取 skin.css 失败:", id, error);
      return null;
    }

    function refuse(reason: string): undefined {
      console.warn(`[皮肤] skin.css ${reason}，拒绝注入:`, id);
    }
    function check(css: string, pictures: Set<string>): string | undefined {
      const audit = auditSkinCss(css);
      if (!audit.ok) return refuse(`未通过内容审计（${audit.reason}）`);
      // With the addresses used in the tests, assets/bg.png of ocean becomes
      // skin:ocean/assets/bg.png? followed by the stamp of that file.
      return withAssetAddresses(css, (reference) => {
        pictures.add(reference);
        // A page keeps what it has drawn of an address: another picture under the same name needs another one.
        return `${addressOf(id as string, reference)}?${fileStamp(join(directory!, reference)) ?? ""}`;
      });
    }
  }

  return {
    list: async (): Promise<SkinInfo[]> => [...(await installed()).values()].map(({ info }) => info),
    find: async (id: string): Promise<SkinInfo | undefined> => (await installed()).get(id)?.info,
    /** The next question looks at the disk again. */
    forget: () => void (known = undefined),
    loadCss,

    async previewOf(id: unknown): Promise<string | null> {
      const skin = isSkinId(id) ? (await installed()).get(id) : undefined;
      if (!skin) return null;
      const { directory, info } = skin;
      try {
        // The first fitting name counts, in the order that readdir gives. preview.gif does not
        // fit, since .gif is not in the table.
        const name = (await readdir(directory)).find((each) => each.startsWith("preview.") && isPictureName(each));
        // Without such a name, or when it is no plain file or larger than 2 MB, there are no bytes
        // and the skin is drawn below.
        const bytes = name && (await readPlainFile(join(directory, name), LIMITS.preview));
        if (bytes) return `data:${PICTURE_TYPES[extname(name)]};base64,${bytes.toString("base64")}`;
        const css = await loadCss(id);
        // An SVG holds characters such as # that would cut a data address short, hence the
        // encoding. A refused sheet gives null and no drawing.
        return css && `data:image/svg+xml,${encodeURIComponent(drawPreview(info.tone, css))}`;
      } catch (error) {
        console.error("[皮肤] 读取 preview 失败:", id, error);
        return null;
      }
    },

    /** Pages load a skin's pictures from here. */
    async answer({ host, path }: Pick<SchemeRequest, "host" | "path">): Promise<SchemeResponse> {
      // The order of the checks makes the status: 403 for a malformed id, 404 for a skin that is
      // not installed, 403 for a path that no sheet may refer to, such as manifest.json, and 404
      // for a picture that cannot be read.
      if (!isSkinId(host)) return { status: 403, body: "Forbidden" };
      const directory = await directoryOf(host);
      if (directory === undefined) return { status: 404, body: "Not Found" };
      if (!isAssetReference(path)) return { status: 403, body: "Forbidden" };
      const bytes = await readAsset(directory, path).catch(() => undefined);
      if (!bytes) return { status: 404, body: "Not Found" };
      const headers = {
        "content-type": PICTURE_TYPES[extname(path)]!,
        "cache-control": "no-store",
        // A drawing can hold scripts and addresses. Whoever opens it by itself gets the drawing only.
        "content-security-policy": "default-src 'none'; style-src 'unsafe-inline'; sandbox",
      };
      return { status: 200, headers, body: bytes };
    },
  };
}

/**
 * Being async turns an error thrown while the path is resolved into a rejection, which the catch
 * in answer can handle.
 */
const readAsset = async (directory: string, path: string) =>
  readPlainFile(resolveWithoutLinks(directory, path), LIMITS.picture);

async function readPlainFile(path: string, mostBytes: number): Promise<Buffer | undefined> {
  // Seen through lstat, a link is not a file, so links and folders give undefined. A missing path
  // rejects instead.
  const file = await lstat(path);
  return file.isFile() && file.size <= mostBytes ? readFile(path) : undefined;
}

async function foldersIn(root: string): Promise<string[]> {
  try {
    const entries = await readdir(root, { withFileTypes: true });
    // A link to a folder is no directory here and is left out, and so are the names that a
    // replacement uses while it runs. Sorting makes the order independent of the file system.
    return entries
      .flatMap((entry) => (entry.isDirectory() && !isReplacementName(entry.name) ? [entry.name] : []))
      .sort();
  } catch (error) {
    // The user's folder need not exist before the first install, so its absence is passed over
    // quietly.
    if (errorCode(error) !== "ENOENT") console.warn("[皮肤] 扫描目录失败，跳过:", root, error);
    return [];
  }
}

async function readSkin(directory: string, name: string, isBuiltin: boolean): Promise<SkinInfo | undefined> {
  const path = join(directory, "manifest.json");
  try {
    if ((await lstat(path)).isSymbolicLink()) {
      console.warn("[皮肤] 跳过 manifest.json 为符号链接的皮肤:", directory);
      return undefined;
    }
    const checked = validateSkinManifest(await readFile(path, "utf8"));
    if (!checked.ok) {
      console.warn(`[皮肤] 跳过无效 manifest（${checked.reason}）:`, directory);
      return undefined;
    }
    const { id } = checked.manifest;
    // The installer finds a skin's folder by its id. A manifest that says ocean in a folder named
    // sea would be listed, yet removing ocean would look in the wrong place.
    if (id === name && isSkinId(id)) return skinInfoOf(checked.manifest, isBuiltin);
    console.warn(`[皮肤] 跳过 id 非法或与目录名不一致的皮肤（id: ${id}, 目录: ${name}）:`, directory);
  } catch (error) {
    console.warn("[皮肤] 读取 manifest 失败:", directory, error);
  }
  return undefined;
}

/** With this tool an agent makes a skin from a style sheet and a picture, installs it and lets every window wear it. */
import { posix } from "node:path";
import { defineAgentTool, jsonOutcome, type AgentTool } from "@riziro/agent-core/contract";
import type { SkinInfo } from "@riziro/shared/messages";
import * as z from "zod";
import type { SkinInstaller } from "./install";
import { CONTRACT_VERSION, isDeviceName, isSkinId } from "./manifest";
import { LIMITS } from "./package-files";

/**
 * The media type decides which extension is allowed. The name serves only for a wallpaper to which
 * the model gave no filename.
 */
export interface LocalPicture {
  bytes: Uint8Array;
  name: string;
  mediaType: string;
}

interface AgentSkinPorts {
  installer: SkinInstaller;
  /**
   * Gives the path that is reported to the model, and is asked only after the installation has
   * succeeded.
   */
  skinFolder(id: string): string;
  /** Fails, in words for the model, for what the session may not read or what is no picture. */
  readPicture(path: string): Promise<LocalPicture>;
  /** Every window learns of the new skin, and wears it when `apply` is set. */
  announce(skin: SkinInfo, apply: boolean): void;
}

/**
 * The model writes its sheet by this text. What it says about :root and assets/ mirrors checkCss
 * and auditSkinCss, so a change to those rules needs one here too.
 */
const DESCRIPTION = `制作并安装一套 Riziro 界面皮肤，一次调用完成：写入 manifest 与 skin.css，把壁纸复制进 assets/，校验后安装，并默认应用到所有窗口。返回的 installedPath 就是安装位置，不必再搜索文件系统确认。

skinCss 要点：
- 必须有 :root 块。颜色 token 的值是“色相 饱和度% 明度%”，例如 --primary: 219 56% 43%。
- 界面层次：--background（窗口底色）、--card（内容区）、--popover（浮层）、--muted（轨道与代码底色）、--field（输入框与按钮）、--thumb、--knob。
- 文字与线条：--foreground、--muted-foreground、--border、--outline；强调色：--primary、--primary-foreground、--ring；状态色：--danger、--success、--warning。正文与底色的对比度至少 4.5:1。
- 用壁纸时：在 :root 里写 background: url("assets/文件名") center / cover，并让 --background 与 --card 带透明度，例如 --card: 225 20% 12% / 0.82；--popover 保持不透明。
- 只能引用 assets/ 里的图片；外链、data:、@import 和 @font-face 会被拒绝。`;

/**
 * Bounds the plain values only; the form of the id, the size of pictures and the content of the
 * sheet are checked during the run. Because trim() comes before min(1), a name of nothing but
 * spaces is refused here, while a blank skinCss gets as far as checkCss.
 */
const input = z.object({
  id: z.string().trim().min(1).max(80).describe("kebab-case，例如 midnight-blue"),
  name: z.string().trim().min(1).max(120).describe("显示名称"),
  tone: z.enum(["light", "dark"]),
  skinCss: z.string().min(1).max(LIMITS.css).describe("完整的 skin.css"),
  wallpaperPath: z.string().max(4096).optional().describe("会话可读取的一张图片"),
  wallpaperFilename: z.string().max(120).optional().describe("壁纸在 assets/ 中的文件名"),
  previewPath: z.string().max(4096).optional().describe("缩略图；省略时用壁纸"),
  previewScale: z.number().positive().optional(),
  previewPosition: z.string().max(64).optional(),
  version: z.string().max(40).optional(),
  author: z.string().max(120).optional(),
  description: z.string().max(500).optional(),
  titlebarColor: z.string().max(32).optional(),
  titlebarSymbolColor: z.string().max(32).optional(),
  replace: z.boolean().optional().describe("允许覆盖同 id 的用户皮肤"),
  apply: z.boolean().optional().describe("安装后立即应用，默认 true"),
});
type SkinInput = z.output<typeof input>;

/**
 * The run goes from checks to effects: id, pictures and sheet are looked at first, and each
 * failure throws before installFiles is called. Windows hear of the skin only after the installer
 * has accepted it, so keep announce behind that point.
 */
export function createSkinTool({ installer, skinFolder, readPicture, announce }: AgentSkinPorts): AgentTool {
  return defineAgentTool({
    server: "agent-skin",
    name: "create_skin",
    knownAs: "create_skin",
    description: DESCRIPTION,
    input,
    async run(wanted) {
      const id = checkedId(wanted.id);
      const wallpaper = wanted.wallpaperPath?.trim()
        ? wallpaperFile(await readPicture(wanted.wallpaperPath), wanted.wallpaperFilename)
        : undefined;
      // A preview of its own comes first, then the wallpaper if it is small enough. With neither,
      // the package has no preview file.
      const preview = wanted.previewPath?.trim()
        ? previewFile(await readPicture(wanted.previewPath))
        : wallpaper && previewOf(wallpaper);
      // Has to wait for wallpaperFile, because the sheet must name the cleaned path and not the
      // filename that the model asked for.
      checkCss(wanted.skinCss, wallpaper?.path);

      // JSON.stringify leaves out undefined fields, so optional values that were not given do not
      // appear in the manifest at all.
      const files = [
        { path: "manifest.json", bytes: Buffer.from(`${JSON.stringify(manifestOf(id, wanted), undefined, 2)}\n`) },
        { path: "skin.css", bytes: Buffer.from(wanted.skinCss) },
        ...[wallpaper, preview].filter((file) => file !== undefined),
      ];
      // The four kinds of path differ from each other, so no entry of the map replaces another.
      // Only an explicit `replace` allows overwriting.
      const installed = await installer.installFiles(
        new Map(files.map(({ path, bytes }) => [path, bytes])),
        wanted.replace === true,
      );
      // Throwing here keeps announce from being reached, and the installer's own message is
      // preferred as the reason.
      if (!installed.ok || !installed.skin) throw new Error(installed.message || "皮肤导入失败");

      const { skin } = installed;
      // Left out counts as yes; only an explicit false installs the skin without wearing it.
      const applied = wanted.apply !== false;
      announce(skin, applied);
      const installedPath = skinFolder(id);
      const done = applied
        ? { done: "已创建、安装并应用皮肤", refreshed: "皮肤库和所有窗口已刷新" }
        : { done: "已创建并安装皮肤", refreshed: "皮肤库已刷新" };
      const told = jsonOutcome({
        ok: true,
        skin,
        installedPath,
        skinDir: installedPath,
        wallpaper: wallpaper?.path,
        preview: preview?.path,
        applied,
        validated: true,
        message: `${done.done}「${skin.name}」，安装位置 ${installedPath}${preview ? `，缩略图 ${preview.path}` : ""}，${done.refreshed}。manifest、skin.css、壁纸与缩略图已由本工具校验通过，无需再搜索文件系统做二次确认。`,
      });
      return { ...told, left: { id: skin.id, name: skin.name } };
    },
  });
}

/**
 * Capitals are forgiven, so `Midnight-Blue` becomes `midnight-blue` before the form is checked.
 * The returned id is the one to use from here on, not the given one.
 */
function checkedId(given: string): string {
  const id = given.trim().toLowerCase();
  if (!isSkinId(id)) throw new Error("皮肤 id 必须为 kebab-case，例如 midnight-blue");
  if (isDeviceName(id)) {
    throw new Error(
      "皮肤 id 不能使用 Windows 保留设备名（con/prn/aux/nul/com1-9/lpt1-9），否则在 Windows 上无法创建皮肤目录",
    );
  }
  return id;
}

/**
 * Also the list of what is accepted: a media type without an entry is refused by extensionOf. SVG
 * passes isAssetReference but has no entry, so this tool takes none.
 */
const extensions: Readonly<Record<string, string>> = {
  "image/png": ".png",
  "image/jpeg": ".jpg",
  "image/webp": ".webp",
};

function extensionOf({ mediaType }: LocalPicture): string {
  const extension = extensions[mediaType];
  if (!extension) throw new Error("皮肤图片仅支持 PNG、JPEG 和 WebP，请先转换格式");
  return extension;
}

/** A letter can take four bytes, and a name has 255. */
const LONGEST_NAME = 60;

/** @internal Exported for its tests. */
export function wallpaperFile(picture: LocalPicture, wanted?: string) {
  const fitting = extensionOf(picture);
  // Folders in the name fall away and only its last part counts: `pics/My Sky!.PNG` gives the name
  // `my sky!` and the extension `.png`, and ends as `assets/my-sky.png`.
  const { name, ext } = posix.parse((wanted?.trim() || picture.name).toLowerCase());
  // JPEG has two usual spellings, and `.jpeg` is kept as it was written, since the path below uses
  // `ext` and not `fitting`.
  if (ext !== fitting && !(ext === ".jpeg" && fitting === ".jpg")) {
    throw new Error(`壁纸文件名扩展名必须与真实图片格式一致（应为 ${fitting}）`);
  }
  // Dots become hyphens as well, so `a..b.png` turns into `a-b.png` and does not break the rule of
  // isAssetReference against two dots.
  const readable = name.replace(/[^\p{L}\p{M}\p{N}_-]+/gu, "-").replace(/^-+|-+$/g, "");
  // Array.from splits by code point, so the cut never halves a surrogate pair. Sixty letters of
  // four bytes make 240, which leaves room for the extension. A name of signs alone, such as
  // `!!!.png`, is empty by now and becomes `wallpaper`.
  const stem = Array.from(readable).slice(0, LONGEST_NAME).join("") || "wallpaper";
  // Must follow the cleaning, which can itself produce such a name: `con!.png` becomes `con`.
  if (isDeviceName(stem)) {
    throw new Error(`壁纸文件名不能使用 Windows 保留设备名（con/prn/aux/nul/com1-9/lpt1-9）：${stem}`);
  }
  if (picture.bytes.length > LIMITS.picture) throw new Error("单张皮肤壁纸不能超过 4 MB，请先压缩或转换");
  return { path: `assets/${stem}${ext}`, bytes: picture.bytes };
}

function previewFile(picture: LocalPicture) {
  // The name is fixed and only the extension varies, so nothing of the picture's own name gets
  // into the package.
  const path = `preview${extensionOf(picture)}`;
  if (picture.bytes.length > LIMITS.preview) throw new Error("皮肤缩略图不能超过 2 MB，请先压缩或转换");
  return { path, bytes: picture.bytes };
}

/** The page shows it in small, so the wallpaper itself serves, unless the package would grow too large by it. */
function previewOf({ path, bytes }: ReturnType<typeof wallpaperFile>) {
  // A wallpaper over the limit just leaves the skin without a preview, whereas a preview that was
  // asked for fails in previewFile. The extension is taken over, so `assets/sky.jpeg` gives
  // `preview.jpeg`.
  return bytes.length <= LIMITS.preview ? { path: `preview${posix.extname(path)}`, bytes } : undefined;
}

/**
 * These are plain text searches, made before the installation so that the model is told exactly
 * what it left out.
 */
function checkCss(css: string, wallpaper: string | undefined): void {
  if (!css.trim()) throw new Error("skinCss 不能为空；请提供完整的 :root token 和皮肤规则");
  if (!css.includes(":root")) throw new Error("skinCss 必须包含 :root token 表");
  if (wallpaper && !css.includes(wallpaper)) throw new Error(`skinCss 未引用壁纸：${wallpaper}`);
}

function manifestOf(id: string, wanted: SkinInput) {
  // Blank text becomes undefined and so drops out of the manifest instead of standing there empty.
  const text = (value: string | undefined) => value?.trim() || undefined;
  // Without this colour there is no titlebar entry, even if a symbol colour was given. With it, a
  // missing symbol colour becomes white.
  const color = text(wanted.titlebarColor);
  return {
    id,
    name: wanted.name,
    tone: wanted.tone,
    contractVersion: CONTRACT_VERSION,
    version: text(wanted.version),
    author: text(wanted.author),
    description: text(wanted.description),
    titlebar: color && { color, symbolColor: text(wanted.titlebarSymbolColor) ?? "#ffffff" },
    previewScale: wanted.previewScale,
    previewPosition: text(wanted.previewPosition),
  };
}

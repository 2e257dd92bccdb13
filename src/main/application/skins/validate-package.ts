/*
 * Decides whether the files of a skin, held as a map from path to bytes, may be accepted. The
 * first breach throws a SkinRefusal whose text tells the person what to change, so a returned
 * SkinInfo means that nothing was refused. The stylesheet and the sizes come first, then the
 * pictures by their path, and the manifest last, since the result is made from it.
 */
import type { SkinInfo } from "@riziro/shared/messages";
import { auditSkinCss, isAssetReference } from "./css-audit";
import { isPictureName } from "./library";
import { isDeviceName, isSkinId, skinInfoOf, validateSkinManifest } from "./manifest";
import { assertPackageSize, LIMITS, SkinRefusal, type PackageFiles } from "./package-files";

/** Everything that a package must be, before anything of it is written. */
export function validatePackage(files: PackageFiles): SkinInfo {
  const css = files.get("skin.css");
  // An empty Uint8Array is still truthy, so this refuses only a file that is absent.
  if (!css) throw new SkinRefusal("皮肤包缺少 skin.css");
  assertPackageSize(files);
  checkCss(css, files);
  for (const [path, { length }] of files) {
    if (path.startsWith("assets/")) checkAsset(path, length);
    if (path.startsWith("preview.")) checkPreview(path, length);
  }
  return checkManifest(files);
}

function checkCss(css: Uint8Array, files: PackageFiles): void {
  if (css.length > LIMITS.css) throw new SkinRefusal("skin.css 超过 512 KB 限制");
  const audit = auditSkinCss(new TextDecoder().decode(css));
  if (!audit.ok) throw new SkinRefusal(audit.reason);
  // The references are looked up as they are among the paths of the package, so a difference in
  // case or folder counts as missing.
  const missing = audit.assetRefs.find((reference) => !files.has(reference));
  if (missing) throw new SkinRefusal(`skin.css 引用的图片不存在：${missing}`);
}

function checkAsset(path: string, bytes: number): void {
  const name = path.slice("assets/".length);
  // Marks (\p{M}) are let in for scripts that write letters with them, and the slash for
  // subfolders. A name like "a:b.png" ends here, with a message that shows the name.
  if (/[^\p{L}\p{M}\p{N}_. /-]/u.test(name)) {
    throw new SkinRefusal(`资源文件名「${name}」只能由文字、数字、空格和 _ - . 组成，请改名`);
  }
  if (!isAssetReference(path)) {
    throw new SkinRefusal(
      "assets 仅允许小写扩展名的 png/webp/svg/jpg/jpeg 图片文件（文件名与 assets/ 前缀不得使用大写）",
    );
  }
  if (isDeviceName(name)) {
    throw new SkinRefusal(`资源文件名「${name}」使用了 Windows 保留设备名，在 Windows 上无法创建该文件，请改名`);
  }
  if (bytes > LIMITS.picture) throw new SkinRefusal("单张皮肤图片不能超过 4 MB");
}

function checkPreview(name: string, bytes: number): void {
  if (!isPictureName(name)) throw new SkinRefusal("预览图仅允许 png/webp/svg/jpg/jpeg");
  if (bytes > LIMITS.preview) throw new SkinRefusal("预览图不能超过 2 MB");
}

function checkManifest(files: PackageFiles): SkinInfo {
  const text = files.get("manifest.json");
  if (!text) throw new SkinRefusal("皮肤包根目录缺少 manifest.json");
  const checked = validateSkinManifest(new TextDecoder().decode(text));
  if (!checked.ok) throw new SkinRefusal(checked.reason);
  const { id, name } = checked.manifest;
  if (!isSkinId(id)) throw new SkinRefusal("皮肤 id 必须为 kebab-case");
  if (isDeviceName(id)) {
    throw new SkinRefusal(`皮肤 id「${id}」是 Windows 保留设备名，在 Windows 上无法创建同名目录，请换一个 id`);
  }
  if (typeof name !== "string" || !name.trim()) throw new SkinRefusal("manifest.name 不能为空");
  return skinInfoOf(checked.manifest, false);
}

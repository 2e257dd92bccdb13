/*
 * Reads the text of a manifest and turns it into what pages learn about a skin. Validation insists
 * on a JSON object with an id and a known tone; the other fields are dropped or given a default
 * later, when the information is made. It does not test the form of the id, so isSkinId has to be
 * asked before an id serves as a folder or host name.
 */
import type { SkinInfo } from "@riziro/shared/messages";
import { isRecord } from "@riziro/shared";
import { withoutMark } from "@riziro/shared/text-encoding";

/**
 * Only the validated fields have a type. The rest stay unknown, which forces a test before each
 * use.
 */
interface SkinManifest extends Record<string, unknown> {
  id: string;
  tone: SkinInfo["tone"];
}

/** The tokens that skins are written for now. */
export const CONTRACT_VERSION = 2;

/** No longer than a host name's part, for a skin's pictures have an address that begins with its id. */
export const isSkinId = (value: unknown): value is string =>
  typeof value === "string" && value.length <= 63 && /^[a-z0-9]+(-[a-z0-9]+)*$/.test(value) && value !== "default";

/** Windows cannot make files of these names, whatever their extension. */
export const isDeviceName = (name: string): boolean => /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i.test(name);

export function validateSkinManifest(
  text: string,
): { ok: true; manifest: SkinManifest } | { ok: false; reason: string } {
  // as const keeps ok as the literal false, by which callers tell the two results apart.
  const refused = (reason: string) => ({ ok: false, reason }) as const;
  let manifest: unknown;
  try {
    manifest = JSON.parse(withoutMark(text));
  } catch (error) {
    return refused(`manifest.json 不是有效 JSON：${(error as Error).message}`);
  }
  if (!isRecord(manifest)) return refused("manifest.json 必须是 JSON 对象");
  if (typeof manifest.id !== "string" || manifest.id === "") return refused("manifest.id 缺失或不是字符串");
  if (manifest.tone !== "light" && manifest.tone !== "dark") return refused("manifest.tone 必须为 light 或 dark");
  return { ok: true, manifest: manifest as SkinManifest };
}

export function skinInfoOf(manifest: SkinManifest, builtin: boolean): SkinInfo {
  const { id, tone, name, contractVersion, previewScale, titlebar } = manifest;
  // A text of the wrong type is left out, not refused: a version given as the number 2 does not
  // appear.
  const texts = ["version", "author", "description", "tooltip", "previewPosition"].filter(
    (key) => typeof manifest[key] === "string",
  );
  // A title bar needs its own color. With that alone the symbols are white; a symbolColor alone is
  // ignored.
  const color = isRecord(titlebar) && typeof titlebar.color === "string" ? titlebar.color : undefined;
  const symbolColor = isRecord(titlebar) && typeof titlebar.symbolColor === "string" ? titlebar.symbolColor : "#ffffff";
  // A contractVersion of 2 stays 2, while 1, 2.5, "2" or none at all give 1. A blank name gives
  // way to the id, and a previewScale of 0 or less is left out.
  return {
    id,
    tone,
    name: (typeof name === "string" && name.trim()) || id,
    contractVersion: Number.isInteger(contractVersion) && Number(contractVersion) >= 2 ? Number(contractVersion) : 1,
    builtin,
    ...Object.fromEntries(texts.map((key) => [key, manifest[key]])),
    ...(typeof previewScale === "number" && previewScale > 0 && { previewScale }),
    ...(color !== undefined && { titlebar: { color, symbolColor } }),
  };
}

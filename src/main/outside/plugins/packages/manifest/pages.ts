/*
 * Turns the untyped contributes.pages of a manifest into checked page contributions. Each entry
 * goes through readPage, which hands paths, placements and window options to their own readers,
 * and the list is then checked as a whole. A wrong value throws with a message that names the
 * page, while unknown fields are dropped, because results are built anew and not copied from the
 * input.
 */
import { posix } from "node:path";
import { isRecord } from "@riziro/shared";
import type { PluginFloatingWindow, PluginPageContribution, PluginPagePlacement } from "@riziro/shared/plugins";
import { isContributionId, trimmed } from "./ids";

const MOST_PAGES = 20;
const LONGEST_PATH = 240;
/**
 * The satisfies clause makes the compiler refuse this list when a placement is added to the type
 * or taken from it.
 */
const PLACEMENTS: readonly unknown[] = Object.keys({
  settings: true,
  tab: true,
  sidebar: true,
  floating: true,
} satisfies Record<PluginPagePlacement, true>);
const SIZES = ["width", "height", "minWidth", "minHeight", "maxWidth", "maxHeight"] as const;
const FLAGS = [
  "transparent",
  "frame",
  "alwaysOnTop",
  "skipTaskbar",
  "resizable",
  "movable",
  "showOnStart",
  "focusable",
  "visibleOnAllWorkspaces",
  "clickThrough",
] as const;

/** The media types of the pictures that a page can have for an icon. */
export const ICON_TYPES: Readonly<Record<string, string>> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".webp": "image/webp",
  ".gif": "image/gif",
  ".svg": "image/svg+xml",
  ".ico": "image/x-icon",
};

export function readPages(value: unknown): PluginPageContribution[] {
  if (!Array.isArray(value)) throw new Error("contributes.pages 必须是数组");
  // Pages are read before they are counted, so a faulty page is reported ahead of too many. Ids
  // are compared in their trimmed form.
  const pages = value.map(readPage);
  if (pages.length > MOST_PAGES) throw new Error(`单个插件最多贡献 ${MOST_PAGES} 个页面`);
  if (new Set(pages.map(({ id }) => id)).size < pages.length) throw new Error("插件页面 id 不能重复");
  return pages;
}

function readPage(value: unknown, index: number): PluginPageContribution {
  if (!isRecord(value)) throw new Error(`contributes.pages[${index}] 必须是对象`);
  const id = trimmed(value.id);
  if (!isContributionId(id)) throw new Error(`页面 id 非法：${id || "(empty)"}`);
  const title = trimmed(value.title);
  if (title === "" || title.length > 80) throw new Error(`页面 ${id} 的标题不能为空且不能超过 80 个字符`);
  const entry = readPath(value.entry, `页面 ${id} 的 entry`);
  if (!/\.html?$/i.test(entry)) throw new Error(`页面 ${id} 的 entry 必须是 HTML 文件`);
  const page: PluginPageContribution = { id, title, entry };
  // Optional fields are set only if written, so that the result has no keys holding undefined.
  if (value.placements !== undefined) page.placements = readPlacements(value.placements, id);
  if (value.floatingWindow !== undefined) page.floatingWindow = readFloatingWindow(value.floatingWindow, id);
  if (value.icon !== undefined) {
    page.icon = readPath(value.icon, `页面 ${id} 的 icon`);
    // The extension is lowercased for the lookup only: "Icon.PNG" passes and keeps its spelling.
    if (!Object.hasOwn(ICON_TYPES, posix.extname(page.icon).toLowerCase())) {
      throw new Error(`页面 ${id} 的 icon 必须是图片文件（png/jpg/webp/gif/svg/ico）`);
    }
  }
  return page;
}

function readPlacements(value: unknown, id: string): PluginPagePlacement[] {
  if (!Array.isArray(value)) throw new Error(`页面 ${id} 的 placements 必须是数组`);
  if (!value.every((placement) => PLACEMENTS.includes(placement))) throw new Error(`页面 ${id} 包含未知 placement`);
  // A Set keeps the first of equal values in their order: tab, tab, sidebar becomes tab, sidebar.
  return [...new Set(value as PluginPagePlacement[])];
}

function readFloatingWindow(value: unknown, id: string): PluginFloatingWindow {
  if (!isRecord(value)) throw new Error(`页面 ${id} 的 floatingWindow 必须是对象`);
  const options: PluginFloatingWindow = {};
  for (const size of SIZES) {
    const wanted = value[size];
    if (wanted === undefined) continue;
    // Checked before the clamp, since NaN would come through Math.min and Math.max unchanged.
    if (typeof wanted !== "number" || !Number.isFinite(wanted)) {
      throw new Error(`页面 ${id} 的 floatingWindow.${size} 必须是有限数字`);
    }
    options[size] = Math.round(Math.min(Math.max(wanted, 48), 1920));
  }
  for (const flag of FLAGS) {
    const wanted = value[flag];
    if (wanted === undefined) continue;
    if (typeof wanted !== "boolean") throw new Error(`页面 ${id} 的 floatingWindow.${flag} 必须是布尔值`);
    options[flag] = wanted;
  }
  return options;
}

/** Of a file in the package, from its root and with "/". */
function readPath(value: unknown, label: string): string {
  if (typeof value !== "string" || value.trim() === "") throw new Error(`${label}不能为空`);
  const path = value.replaceAll("\\", "/");
  const normalized = posix.normalize(path);
  // Looks at the path as written too: "a/../index.html" would normalize to a file inside, and is
  // refused all the same.
  const leadsOut = path.split("/").includes("..") || normalized.startsWith("../") || normalized === "..";
  if (leadsOut || posix.isAbsolute(normalized)) throw new Error(`${label}必须位于插件目录内`);
  // A page's address has no place for the others.
  if (path.length > LONGEST_PATH || !/^[\p{L}\p{N} ._()@+/-]+$/u.test(path) || path.includes("//")) {
    throw new Error(`${label}包含不受支持的路径字符`);
  }
  // Without "./" and backslashes the path has the form of the keys in the package's file map,
  // where readPackage looks it up. ".\pages\index.HTML" gives "pages/index.HTML".
  return normalized;
}

/** Paths of another machine, which may have another system than this one. */
import { systemNames } from "../../../lib/platform";

interface PathCrumb {
  label: string;
  path: string;
}

export function splitPathCrumbs(path: string): PathCrumb[] {
  const separator = path.includes("\\") ? "\\" : "/";
  const crumbs: PathCrumb[] = [];
  for (const label of path.split(/[\\/]+/).filter(Boolean)) {
    const before = crumbs.at(-1)?.path ?? (/^[\\/]/.test(path) ? "" : undefined);
    crumbs.push({ label, path: before === undefined ? label : `${before}${separator}${label}` });
  }
  return crumbs;
}

/** "D:" alone means the folder in which a program happens to be. */
export const normalizeDriveRoot = (path: string): string => path.trim().replace(/^([a-z]:)$/i, "$1\\");

export const platformDisplayName = (platform: string): string => systemNames[platform] ?? "Core";

/** Why a project cannot have this name. */
export function validateProjectName(text: string): string | undefined {
  const name = text.trim();
  if (!name) return "请填写项目名称";
  if (name === "." || name === "..") return "项目名称不能是 . 或 ..";
  if (name.length > 120) return "项目名称过长";
  return /[\\/\0]/.test(name) ? "项目名称不能包含路径分隔符" : undefined;
}

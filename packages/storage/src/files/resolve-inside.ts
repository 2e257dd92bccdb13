import { lstatSync, realpathSync } from "node:fs";
import { isAbsolute, join, relative, resolve, sep } from "node:path";
import { errorCode } from "./error-code";

/** A path that leaves the folder it must stay in. */
export class PathOutsideError extends Error {
  constructor(
    readonly code: "path-outside" | "symlink-escape",
    message: string,
    /** The link that leads out, and where it leads unless that cannot be told. */
    readonly link?: { path: string; target?: string },
  ) {
    super(message);
    this.name = "PathOutsideError";
  }
}

/**
 * The real path of something inside `root`, whether it exists or not. Links on the way are followed one by one and
 * may only lead to places inside. Use the returned path and not the given one: it no longer contains links.
 */
export const resolveInside = (root: string, path: string): string => resolveSteps(root, path).real;

/** Also the path as it would be without any link on the way. */
function resolveSteps(root: string, path: string): { real: string; plain: string } {
  const realRoot = realpathSync(root);
  const wanted = resolve(root, path);
  const steps = stepsBetween(resolve(root), wanted) ?? stepsBetween(realRoot, wanted);
  if (!steps) throw new PathOutsideError("path-outside", `路径不在允许的文件夹内: ${path}`);

  const plain = join(realRoot, ...steps);
  let current = realRoot;
  for (const [index, step] of steps.entries()) {
    const next = join(current, step);
    const kind = kindOf(next);
    if (kind === "missing") return { real: join(current, ...steps.slice(index)), plain };
    current = kind === "link" ? followInside(realRoot, next) : next;
  }
  return { real: current, plain };
}

function followInside(realRoot: string, link: string): string {
  let target: string;
  try {
    target = realpathSync(link);
  } catch {
    throw new PathOutsideError("symlink-escape", `符号链接无法解析: ${link}`, { path: link });
  }
  if (stepsBetween(realRoot, target)) return target;
  throw new PathOutsideError("symlink-escape", `符号链接指向允许的文件夹外: ${link} -> ${target}`, {
    path: link,
    target,
  });
}

function kindOf(path: string): "link" | "missing" | "other" {
  try {
    return lstatSync(path).isSymbolicLink() ? "link" : "other";
  } catch (error) {
    if (errorCode(error) === "ENOENT") return "missing";
    throw error;
  }
}

/** The names that lead from a folder down to a path; undefined when the path is not inside. */
function stepsBetween(folder: string, path: string): string[] | undefined {
  const way = relative(folder, path);
  if (way === "") return [];
  const steps = way.split(sep);
  return steps[0] === ".." || isAbsolute(way) ? undefined : steps;
}

/**
 * The same for our own files in a folder that others fill: no link at all may lie on the way. One that stays inside is
 * no better there, since it would have us append to, or remove, the person's own files.
 */
export function resolveWithoutLinks(root: string, path: string): string {
  const { real, plain } = resolveSteps(root, path);
  if (real === plain) return real;
  throw new PathOutsideError("symlink-escape", `路径经过符号链接，已拒绝使用: ${path}`, { path, target: real });
}

/** Whether a folder may become a project. */
import { randomUUID } from "node:crypto";
import { lstatSync, rmSync, statSync, writeFileSync } from "node:fs";
import { basename, dirname, isAbsolute, join, resolve, sep } from "node:path";
import { errorCode, realpathSync } from "@riziro/storage/files";
import { PROJECT_FOLDER } from "../log-files";
import { ProjectWorkspaceError } from "./error";

/** Answers its real path. */
export function validateProjectRootPath(given: unknown, configRoot: string): string {
  // Anything but a string becomes empty and is refused like an empty path.
  const path = typeof given === "string" ? given.trim() : "";
  if (!path) throw new ProjectWorkspaceError("path-not-absolute", "项目路径不能为空");
  if (!isAbsolute(path)) throw new ProjectWorkspaceError("path-not-absolute", `项目路径必须是绝对路径：${path}`);
  // Links are resolved first, since the checks below only compare path text.
  const root = realFolder(resolve(path));
  if (dirname(root) === root) {
    throw new ProjectWorkspaceError("path-is-filesystem-root", `不能把文件系统根目录绑定为项目：${root}`);
  }
  const config = realpathSync(configRoot);
  // The added separator keeps /a/config-old from counting as inside /a/config, while the
  // configuration folder itself is still caught.
  if ((root + sep).startsWith(config + sep)) {
    throw new ProjectWorkspaceError("path-inside-config-dir", `不能把 Riziro 配置目录或其子目录绑定为项目：${root}`);
  }
  if (config.startsWith(root + sep)) {
    throw new ProjectWorkspaceError("path-inside-config-dir", `不能把 Riziro 配置目录的父目录绑定为项目：${root}`);
  }
  // Who picks the hidden folder means its project.
  if (basename(root) === PROJECT_FOLDER) return validateProjectRootPath(dirname(root), configRoot);
  const hidden = join(root, PROJECT_FOLDER);
  // Does not follow links, so a link to a folder is refused too. A missing entry gives undefined,
  // not false, and passes.
  if (lstatSync(hidden, { throwIfNoEntry: false })?.isDirectory() === false) {
    throw new ProjectWorkspaceError("path-not-directory", `项目的 .riziro 是符号链接或文件，已拒绝使用：${hidden}`);
  }
  return root;
}

function realFolder(path: string): string {
  try {
    // A path that exists but is no folder falls through to the last throw, outside the try, and so
    // keeps its own error code.
    if (statSync(path).isDirectory()) return realpathSync(path);
  } catch (cause) {
    const isMissing = ["ENOENT", "ENOTDIR"].includes(errorCode(cause) ?? "");
    const message = isMissing ? `项目路径不存在：${path}` : `项目路径不可访问：${path}`;
    throw new ProjectWorkspaceError("path-not-found", message, { cause });
  }
  throw new ProjectWorkspaceError("path-not-directory", `项目路径不是文件夹：${path}`);
}

export function probeProjectWritable(root: string): void {
  const hidden = join(root, PROJECT_FOLDER);
  // The hidden folder may have other rights than the root, so it is tried itself once it exists.
  const folder = lstatSync(hidden, { throwIfNoEntry: false }) ? hidden : root;
  const probe = join(folder, `.riziro-write-probe-${randomUUID()}`);
  try {
    // With "wx" the write fails if the name is taken, so no existing file is overwritten.
    writeFileSync(probe, "riziro", { flag: "wx" });
  } catch (cause) {
    throw new ProjectWorkspaceError("path-not-writable", `项目目录不可写：${folder}`, { cause });
  }
  try {
    // The write has already answered the question, so a probe that cannot be removed only brings a
    // warning.
    rmSync(probe);
  } catch {
    console.warn(`[Agent 工作区] 项目可写性探针清理失败: ${probe}`);
  }
}

/** The code of a file system error: "ENOENT", "ENOSPC" … */
export function errorCode(error: unknown): string | undefined {
  return error instanceof Error && "code" in error && typeof error.code === "string" ? error.code : undefined;
}

const diskReasons: Readonly<Record<string, string>> = {
  ENOSPC: "磁盘空间不足",
  EDQUOT: "磁盘空间不足",
  EFBIG: "磁盘空间不足",
  EROFS: "磁盘是只读的",
  EACCES: "没有访问权限",
  EPERM: "没有访问权限",
  EIO: "磁盘读写出错",
  EEXIST: "那个位置已经有同名的文件",
  ENOTDIR: "应当是文件夹的位置上是一个文件",
  EISDIR: "应当是文件的位置上是一个文件夹",
  EBUSY: "文件正被其他程序使用",
};

export const isDiskFull = (error: unknown): boolean => ["ENOSPC", "EDQUOT", "EFBIG"].includes(errorCode(error) ?? "");

/** Why the disk refused, for a person: the system's own words are English. Other failures speak for themselves. */
export function diskReason(error: unknown): string {
  return diskReasons[errorCode(error) ?? ""] ?? (error instanceof Error ? error.message : String(error));
}

/** What an error says, whatever was thrown. */
export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

const diskReasons: Readonly<Record<string, string>> = {
  ENOENT: "文件或文件夹不存在",
  ENOSPC: "磁盘空间不足",
  EDQUOT: "磁盘空间不足",
  EFBIG: "磁盘空间不足",
  EROFS: "磁盘是只读的",
  EACCES: "没有访问权限",
  EPERM: "没有访问权限",
  EIO: "磁盘读写出错",
  EEXIST: "那个位置已经有同名的文件",
  ENOTEMPTY: "文件夹里还有文件",
  ENOTDIR: "应当是文件夹的位置上是一个文件",
  EISDIR: "应当是文件的位置上是一个文件夹",
  ENAMETOOLONG: "文件名太长",
  EBUSY: "文件正被其他程序使用",
  EMFILE: "打开的文件太多",
  ENFILE: "打开的文件太多",
};

/** What SQLite calls the same. */
const databaseReasons: Readonly<Record<number, string>> = {
  5: diskReasons.EBUSY!,
  6: diskReasons.EBUSY!,
  8: diskReasons.EROFS!,
  10: diskReasons.EIO!,
  11: "文件已损坏",
  13: diskReasons.ENOSPC!,
  14: diskReasons.EACCES!,
};

/** Why the disk refused, for a person: the system's own words are English. Other failures speak for themselves. */
export function diskReason(error: unknown): string {
  const { code, syscall, errcode } = Object(error) as { code?: unknown; syscall?: unknown; errcode?: unknown };
  // A program that is missing is no missing file.
  const reason = String(syscall).startsWith("spawn") ? undefined : diskReasons[String(code)];
  return reason ?? databaseReasons[Number(errcode) & 0xff] ?? messageOf(error);
}

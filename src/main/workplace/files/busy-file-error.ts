import { errorCode } from "@riziro/storage/files";

const BUSY_CODES = new Set<string | undefined>(["EPERM", "EBUSY", "EACCES", "ENOTEMPTY"]);

/** Why an operation on a file has failed, with the programs that hold it where the system tells them. */
export async function describeBusyFileError(
  error: unknown,
  verb: string,
  path: string,
  programsHolding: (path: string) => Promise<string[]>,
): Promise<string> {
  const { message, path: ownPath } = error as NodeJS.ErrnoException;
  const code = errorCode(error);
  if (code === "ENOENT") return "文件或文件夹已不存在";
  const isBusy = BUSY_CODES.has(code);
  // Without a code it is one of our own sentences.
  if (!isBusy && !/aborted|cancel/i.test(message)) return code ? `无法${verb}` : `无法${verb}：${message}`;
  const names = [...new Set(await programsHolding(ownPath ?? path).catch(() => []))];
  if (names.length > 0) return `文件或文件夹正被 ${names.join("、")} 占用，请先关闭后再${verb}`;
  return isBusy ? "文件或文件夹正被其他程序占用，请先关闭占用它的程序后重试" : "操作被中止";
}

/** The code of a file system error: "ENOENT", "ENOSPC" … */
export function errorCode(error: unknown): string | undefined {
  return error instanceof Error && "code" in error && typeof error.code === "string" ? error.code : undefined;
}

/** What a database says of a full disk. */
const DATABASE_IS_FULL = 13;

/** Also when somebody has said in their own words what failed because of it. */
export function isDiskFull(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const isFull = "errcode" in error && error.errcode === DATABASE_IS_FULL;
  return isFull || ["ENOSPC", "EDQUOT", "EFBIG"].includes(errorCode(error) ?? "") || isDiskFull(error.cause);
}

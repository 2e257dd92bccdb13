/** What somebody has said, without signs, blanks and wide letters: "好的，继续！" and "好的 继续" are the same. */
export const bareWords = (text: string): string =>
  text
    .normalize("NFKC")
    .toLowerCase()
    .replace(/[👍👌✅]/gu, "好")
    .replace(/[\p{P}\p{S}\p{M}\s]/gu, "");

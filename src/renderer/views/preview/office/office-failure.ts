const sentences: Record<string, string> = {
  encrypted: "文件有密码保护，请用默认应用打开",
  "invalid-password": "文件有密码保护，请用默认应用打开",
  "unsupported-encryption": "文件有密码保护，请用默认应用打开",
  "legacy-binary-format": "文件内容是旧版 Office 格式，请另存为新格式后再打开",
  "ooxml-resource-limit": "文件展开后过大，无法预览",
  "ooxml-decoded-image-limit": "文件中的图片过大，无法预览",
  "not-ooxml": "文件已损坏，或不是 Office 文件",
};

/** What goes wrong while a document is shown, in one sentence for people. */
export function officeFailure(error: unknown): Error {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  const known = sentences[String(code)];
  if (known) return new Error(known, { cause: error });
  // Our own words are Chinese; those of the parsers are for developers.
  if (typeof message === "string" && /\p{Script=Han}/u.test(message)) return error as Error;
  return new Error("Office 文件解析失败", { cause: error });
}

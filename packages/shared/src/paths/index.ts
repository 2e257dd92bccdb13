/**
 * Refuses a name from outside that is not exactly one harmless step of a path, on any system: data moves between
 * machines. Every slug, id and folder name passes here before it becomes part of a path. `label` opens the message.
 */
export function assertSafePathSegment(value: unknown, label: string): string {
  if (typeof value !== "string" || value === "") throw new Error(`${label} 不能为空`);
  // File systems may compose what was typed in parts, so the composed form is what counts.
  const composed = value.normalize("NFC");
  for (const [pattern, fault] of faults) if (pattern.test(composed)) throw new Error(`${label} ${fault}`);
  return value;
}

/** The same rule as a question, for who passes over a bad name or has words of their own for it. */
export function isSafePathSegment(value: unknown): value is string {
  return typeof value === "string" && value !== "" && !faults.some(([pattern]) => pattern.test(value.normalize("NFC")));
}

const faults: [pattern: RegExp, fault: string][] = [
  [/^\.\.?$|[\\/]/, "包含非法路径片段"],
  [/^[a-z]:/i, "不允许使用绝对路径"],
  // eslint-disable-next-line no-control-regex -- these are what is looked for
  [/[\u0000-\u001f\u007f]/, "包含非法控制字符"],
  [/[. ]$/, "不能以点或空格结尾"],
  // With an extension, too, these open a device and no file.
  [/^(con|prn|aux|nul|com[0-9¹²³]|lpt[0-9¹²³]) *(\.|$)/i, "使用了 Windows 保留设备名"],
];

/** People and models write "~" for the home directory. */
export const expandHomeDirectory = (path: string, homeDir: string): string =>
  path.replace(/^~(?=[\\/]|$)/, () => homeDir);

/** On Windows, Git Bash and WSL write a drive as a folder, and agents repeat that. */
export const withDriveLetter = (path: string, platform: string): string =>
  platform === "win32" ? path.replace(/^(?:\/mnt)?\/([a-z])(?:\/|$)/i, "$1:/") : path;

/** Two slugs with the same key name the same thing: most desktops' disks do not tell capitals from small letters. */
export const toSlugKey = (slug: string): string => slug.normalize("NFC").trim().toLowerCase();

import { isReadOnlyGitCommand } from "./git-command";
import { isReadOnlyShellCommand, readsWithAnyOption } from "./shell-command";
import { hasShellComposition, readPlainWords } from "./shell-words";

/** How a line begins that may only read. It grants nothing: what follows can still write, start programs or send. */
export const READ_ONLY_COMMAND_PATTERNS: readonly RegExp[] = [
  /^git\s+(status|log|diff|show|branch|remote|tag)\b/,
  /^(ls|head|tail|grep|rg|which|uname|tree|wc|file|stat|du|df)\b/,
  /^(pwd|env|whoami)$/,
  /^(node|bun)\s+--version$/,
  /^npm\s+(list|ls|view|info|outdated)\b/,
  /^bun\s+pm\s+ls\b/,
];

/**
 * Whether an agent may run the line without asking, and in plan mode. A mistake here runs what nobody allowed, so the
 * answer is yes only for what is understood to its last character.
 */
export function isReadOnlyCommandLine(line: string): boolean {
  const command = line.replace(/^[ \t\r\n]+|[ \t\r\n]+$/g, "");
  if (!READ_ONLY_COMMAND_PATTERNS.some((pattern) => pattern.test(command))) return false;
  if (hasShellComposition(command)) return false;

  const plainWords = readPlainWords(command);
  if (!plainWords) return false;
  const words = plainWords.map(({ text }) => text);
  if (words.some(namesNetworkFolder)) return false;

  const [program = "", ...rest] = words;
  if (!readsWithAnyOption(program) && plainWords.some(({ mayBecomeOption }) => mayBecomeOption)) return false;
  return program === "git" ? isReadOnlyGitCommand(rest) : isReadOnlyShellCommand(words);
}

/** "\\server\share": only to look there, Windows logs in, and so hands the server what proves the user's password. */
function namesNetworkFolder(text: string): boolean {
  return /(?<!\w:)[\\/]{2}[^\\/\s]+[\\/.]/.test(text);
}

/** Which commands a person must see every time, and which they may allow for a whole session. */
import { hasShellComposition, tokenizeShellWords } from "./shell-words";

/** Commands that a person should see before they run, however often they were allowed. */
export const DANGEROUS_COMMANDS: readonly string[] = [
  "rm",
  "rmdir",
  "sudo",
  "su",
  "chmod",
  "chown",
  "mv",
  "dd",
  "kill",
  "killall",
  "pkill",
  "git push",
  "git reset",
  "git rebase",
  "git checkout",
  "git clean",
  "git branch -D",
  "git branch -d",
  "npm publish",
  "curl",
  "wget",
  "ssh",
  "scp",
];

const programName = (word: string) => word.replace(/^.*[\\/]|\.(exe|cmd)$/gi, "").toLowerCase();

/** Wherever in the line it stands: behind another program, in a text for another shell. */
export function isDangerousCommand(line: string): boolean {
  return line.split(/[\n;|&()`]/).some((command) => {
    const plain = tokenizeShellWords(command);
    // Quoted words are a message, unless a program is there to run them.
    const words = plain && !plain.some(takesCommands) ? plain : command.split(/[\s"']+/);
    return DANGEROUS_COMMANDS.some((dangerous) => {
      const [program, ...rest] = dangerous.split(" ");
      const start = words.findIndex((word) => programName(word) === program);
      return start !== -1 && rest.every((word) => words.includes(word, start) || isLongFor(word, words));
    });
  });
}

const isLongFor = (option: string, words: readonly string[]) =>
  option === "-d" && words.some((word) => /^--del|^-[a-z]*d/i.test(word));

/** What they do is told by the command that they are handed. */
const runsOthers = new Set(
  "env eval exec source . command builtin time timeout nice nohup setsid stdbuf xargs watch doas busybox cmd powershell pwsh".split(
    " ",
  ),
);
const interpreter = /^((ba|z|da|k|fi)?sh|node|bun|deno|python[\d.]*|ruby|perl|php)$/;
const inlineCode = /^-[a-z]*[cepr]$|^-[ce]|^--(eval|print|command)|^eval$/i;

const takesCommands = (word: string) => runsOthers.has(programName(word)) || interpreter.test(programName(word));

/** The program for which "always allow" holds. None for a line that is dangerous, composed, or carries code. */
export function rememberableProgram(line: string): string | undefined {
  const command = line.trim();
  if (hasShellComposition(command) || isDangerousCommand(command)) return undefined;
  const words = tokenizeShellWords(command) ?? [];
  const [program, ...rest] = words;
  // Patterns and braces can spell any program, and any subcommand.
  if (!program || /[=*?[{]/.test(program) || /\{.*,.*\}/.test(command)) return undefined;
  const name = programName(program);
  if (["git", "npm"].includes(name) && /[*?[]/.test(rest[0] ?? "")) return undefined;
  if (runsOthers.has(name) || (interpreter.test(name) && rest.some((word) => inlineCode.test(word)))) return undefined;
  // Settings can name programs, in front of a subcommand or stored for later ones.
  const suspects = rest[0]?.startsWith("-") ? rest : rest.slice(0, 1);
  return name === "git" && suspects.some((word) => /^-(c|-config|-exec)|^config$/.test(word)) ? undefined : program;
}

import { tokenizeShellWords } from "./shell-words";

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

export const programName = (word: string) => word.replace(/^.*[\\/]|\.(exe|cmd)$/gi, "").toLowerCase();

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
export const runsOthers = new Set(
  "env eval exec source . command builtin time timeout nice nohup setsid stdbuf xargs watch doas busybox cmd powershell pwsh".split(
    " ",
  ),
);
export const interpreter = /^((ba|z|da|k|fi)?sh|node|bun|deno|python[\d.]*|ruby|perl|php)$/;

const takesCommands = (word: string) => runsOthers.has(programName(word)) || interpreter.test(programName(word));

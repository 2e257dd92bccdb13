/** For which commands "always allow" holds. It must not cover more than the person had in mind. */
import { interpreter, isDangerousCommand, programName, runsOthers } from "./command-danger";
import { hasOption, type RefusedOptions } from "./options";
import { usuallyReads } from "./shell-command";
import { hasShellComposition, tokenizeShellWords } from "./shell-words";
import { filesOfSed } from "./text-scripts";

const inlineCode = /^-[a-z]*[cepr]$|^-[ce]|^--(eval|print|command)|^eval$/i;

/** They are many programs in one: the first word says which. */
const hasSubcommands = new Set(
  (
    "git npm npx pnpm yarn bun bunx deno pip pip3 pipx uv uvx poetry conda cargo rustup go dotnet gem bundle composer " +
    "docker podman kubectl helm terraform gh glab brew apt apt-get dnf yum pacman snap systemctl launchctl aws gcloud az"
  ).split(" "),
);
/** Behind these stands another program, with its own words. */
const runsPackages = /^(npx|bunx|uvx)$/;
const handsOn = /^(run|exec|x|dlx|tool)$/;
/** Behind these stands the name that a project has given to one. */
const runsScripts = /^((npm|pnpm|yarn|bun) run|(docker|podman) compose)$/;
/** They run what they are handed, or store a program's name for later. */
const gitHandsOn = /^(clone|bisect|submodule|filter-branch|difftool|mergetool|for-each-repo|hook|config|send-email)$/;

/** With these they start other programs. */
const startsOthers = new Map<string, RefusedOptions>([
  ["git", { names: ["--exec", "--upload-pack", "--receive-pack", "--template", "--open-files-in-pager", "--config"] }],
  ["npm", { names: ["--script-shell", "--shell", "--git", "--node-options", "--userconfig", "--globalconfig"] }],
  ["tar", { letters: "IF", names: ["--to-command", "--checkpoint-action", "--use-compress-program", "--rsh-command"] }],
  ["rsync", { letters: "e", names: ["--rsh", "--rsync-path"] }],
  ["zip", { letters: "T", names: ["--test", "--unzip-command"] }],
]);

/** A program, with its subcommand where it has some. None for a line that is dangerous, composed, or carries code. */
export function rememberableCommand(line: string): string | undefined {
  const command = line.trim();
  // Patterns and braces can spell any program, and any subcommand.
  if (hasShellComposition(command) || isDangerousCommand(command) || /\{.*,.*\}/.test(command)) return undefined;
  return scopeOf(tokenizeShellWords(command) ?? []);
}

function scopeOf([program, ...rest]: readonly string[]): string | undefined {
  if (!program || !isPlain(program)) return undefined;
  const name = programName(program);
  if (runsOthers.has(name) || (interpreter.test(name) && rest.some((word) => inlineCode.test(word)))) return undefined;
  if (hasOption(rest, startsOthers.get(name) ?? { names: [] })) return undefined;
  if (name === "sed") return onlyEdits(rest) ? program : undefined;
  if (!hasSubcommands.has(name)) return usuallyReads(name) && !interpreter.test(name) ? undefined : program;

  const words = rest.slice(rest[0] === "-y" || rest[0] === "--yes" ? 1 : 0);
  if (words.length === 0) return program;
  const [subcommand = "", next] = words;
  if (runsPackages.test(name)) return scopeWith(program, scopeOf(words));
  if (!isPlain(subcommand) || (name === "git" && gitHandsOn.test(subcommand))) return undefined;
  const start = `${program} ${subcommand}`;
  if (next === undefined) return start;
  if (runsScripts.test(`${name} ${subcommand}`))
    return isPlain(next) && !interpreter.test(next) ? `${start} ${next}` : undefined;
  return handsOn.test(subcommand) ? scopeWith(start, scopeOf(words.slice(1))) : start;
}

const isPlain = (word: string) => !/^-|[=*?[{]/.test(word);
const scopeWith = (start: string, handed: string | undefined) => handed && `${start} ${handed}`;

/** A script can also run commands, and write into files that the line does not name. */
function onlyEdits(words: readonly string[]): boolean {
  const start = words.findIndex((word) => /^(-[nErsz]*i[.\w]*|--in-place(=[.\w]+)?)$/.test(word));
  // On a Mac an empty word may follow.
  const others = start === -1 ? words : words.toSpliced(start, words[start + 1] === "" ? 2 : 1);
  return filesOfSed(others.map((text) => ({ text, isPattern: false, isUnknown: false }))) !== undefined;
}

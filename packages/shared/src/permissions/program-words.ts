/** Which program a command starts in the end, and what it is told. */
import { shellText } from "../shell-text";

/** A table's rows for names that have the same value. */
export const each = <const Value>(names: string, value: Value) =>
  names.split(" ").map((name) => [name, value] as const);

/** A word as people write it: in quotes only where a shell needs them. `plain` is what needs none. */
export function asWritten(word: string, plain = /^[\w\p{L}\p{N}@%+=:,./~-]+$/u): string {
  if (plain.test(word)) return word;
  return word.includes("'") && !/["$`\\!]/.test(word) ? `"${word}"` : shellText(word);
}

export const programName = (word: string) => word.replace(/^.*[\\/]|\.(exe|cmd)$/gi, "").toLowerCase();

/** As the system has it. A project can have a program of any name, so there is none for one in another folder. */
export const systemProgram = (word: string): string | undefined =>
  /[\\/]/.test(word.replace(/^(\/usr)?\/bin\//, "")) ? undefined : programName(word);

/** What they do stands in the file that they are given. */
export const interpreter =
  /^((ba|z|da|mk|k|fi|t?c|a)?sh|node(js)?|bun|deno|tsx|ts-node|vite-node|i?python[\d.]*|pypy[\d.]*|py|ruby|perl|php|lua(jit)?|rscript|julia|java|groovy|tclsh|osascript|powershell|pwsh)$/;

/** What they run is told by what follows. The values of their own options are passed over. */
const wrappers = new Map<string, RegExp>([
  ["timeout", /^(-k|-s|--kill-after|--signal)$/],
  ["time", /^-f$/],
  ["nice", /^-n$/],
  ["ionice", /^-[cnp]$/],
  ["nohup", /^$/],
  ["setsid", /^$/],
  ["stdbuf", /^-[ioe]$/],
  ["command", /^$/],
  ["builtin", /^$/],
  ["exec", /^-a$/],
  ["env", /^(-u|--unset)$/],
  ["xvfb-run", /^(-[enps]|--(server-num|server-args|auth-file|error-file))$/],
]);

/** With these they write a file, go elsewhere, or take a text apart. */
const doesMore = /^(-[oCS]|--(output|chdir|split-string))/;

export const startsAnother = (name: string): boolean => wrappers.has(name);

interface Call {
  settings: string[];
  words: readonly string[];
}

/** Without the programs that only start another one: "timeout 60 env CI=1 npm test" is "npm test" with a setting. */
export function unwrapped(words: readonly string[]): Call {
  const settings: string[] = [];
  let rest = words;
  for (;;) {
    const name = systemProgram(rest[0] ?? "") ?? "";
    const takesValue = wrappers.get(name);
    if (!takesValue) return { settings, words: rest };
    let at = 1;
    while (at < rest.length && /^-./.test(rest[at]!)) at += takesValue.test(rest[at]!) ? 2 : 1;
    if (/^(env|time)$/.test(name) && rest.slice(1, at).some((word) => doesMore.test(word))) at = rest.length;
    if (name === "timeout") at++;
    while (/^(env|time)$/.test(name) && /^\w+=/.test(rest[at] ?? "")) settings.push(rest[at++]!);
    if (at >= rest.length) return { settings, words: rest };
    rest = rest.slice(at);
  }
}

/** Groups of commands, whose first word does not yet say what is done. */
const groups = new Map<string, RegExp>([
  ["git", /^(stash|remote|worktree|submodule|notes|reflog|lfs|bundle|sparse-checkout)$/],
  [
    "docker",
    /^(builder|buildx|compose|config|container|context|image|manifest|network|plugin|secret|service|stack|swarm|system|volume)$/,
  ],
  ["kubectl", /^(auth|certificate|config|create|rollout|set)$/],
  ["terraform", /^(state|workspace|providers)$/],
  ["helm", /^(repo|plugin|registry|dependency)$/],
  ["npm", /^(run|run-script|exec|x|cache|config|access|team|token|org|dist-tag|owner|profile|hook|pkg)$/],
  ["pnpm", /^(run|exec|dlx|store|config|env|patch)$/],
  ["yarn", /^(run|exec|dlx|cache|config|workspace|workspaces|npm|plugin|global|set)$/],
  ["bun", /^(run|x|pm)$/],
  ["uv", /^(run|tool|pip|python|cache|self)$/],
  ["poetry", /^(run|env|cache|config|self|source)$/],
  ["conda", /^(run|env|config)$/],
  ["cargo", /^(run)$/],
  ["go", /^(mod|run|work|tool|generate)$/],
  ["dotnet", /^(tool|nuget|ef|sln|workload)$/],
  ["brew", /^(services|bundle)$/],
  ["deno", /^(run|task)$/],
  ["dart", /^(run|pub)$/],
]);
/** Behind these, every word up to the first option or operand names a command. */
const nested =
  /^(gh|glab|aws|az|gcloud|gsutil|aliyun|tccli|doctl|flyctl|fly|heroku|vercel|netlify|wrangler|firebase|supabase|stripe|kaggle|hf|prisma)$/;
const hasSubcommands =
  /^(git|npm|npx|pnpm|pnpx|yarn|bun|bunx|deno|pip[\d.]*|pipx|uv|uvx|poetry|conda|mamba|cargo|rustup|go|dotnet|gem|bundle|composer|docker|podman|kubectl|helm|terraform|tofu|pulumi|apt|apt-get|brew|dnf|yum|pacman|snap|systemctl|launchctl|supervisorctl|pm2|ollama|flutter|dart|ansible|vagrant)$/;
/** Options that stand before the command, with a value of their own. */
const takesValue =
  /^(--filter|-F|--dir|-C|--prefix|-w|--workspace|--cwd|-f|--file|-p|--project-name|--project|--profile|--env-file|-n|--namespace|--context|--region|-R|--repo|-H|--host|--directory|--with)$/;

const nameOfMany = (name: string) => (name === "podman" ? "docker" : name === "tofu" ? "terraform" : name);

/**
 * The words that say what a program with many commands is to do, with the options that stand before them: "docker compose
 * -f a.yml up". Undefined for a program that is one command.
 */
export function commandWords([program = "", ...rest]: readonly string[]):
  { words: string[]; rest: string[] } | undefined {
  const name = nameOfMany(programName(program));
  const isNested = nested.test(name);
  if (!isNested && !hasSubcommands.test(name)) return undefined;
  const words = [program];
  let at = 0;
  const takeOptions = () => {
    while (rest[at]?.startsWith("-") && rest[at] !== "--") {
      const hasValue = takesValue.test(rest[at]!);
      words.push(...rest.slice(at, at + (hasValue ? 2 : 1)));
      at += hasValue ? 2 : 1;
    }
  };
  takeOptions();
  const first = rest[at];
  if (first === undefined) return { words, rest: [] };
  words.push(rest[at++]!);
  if (isNested) {
    while (at < 4 && /^[a-z][a-z-]*$/.test(rest[at] ?? "")) words.push(rest[at++]!);
    // "gh pr checkout login": what follows the deed is not part of it.
    if (/^(gh|glab)$/.test(name)) at -= words.splice(3).length;
  } else if (groups.get(name)?.test(first)) {
    takeOptions();
    if (rest[at] !== undefined) words.push(rest[at++]!);
  }
  return { words, rest: rest.slice(at) };
}

/** The addresses among a request's words. Headers and types only look like some. */
export const addressesIn = (words: readonly string[]): string[] =>
  words
    .filter((word) =>
      /^https?:\/\/|^localhost\b|^\d+\.\d+\.\d+\.\d+\b|^[\w-]+(\.[\w-]+)*\.[a-z]{2,}(:\d+)?(\/|$)/i.test(word),
    )
    .map((word) => (word.includes("://") ? word : `http://${word}`));

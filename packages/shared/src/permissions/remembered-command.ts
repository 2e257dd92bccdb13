/** For which commands "always allow" holds. It must not cover more than the person had in mind. */
import type { ActingCommand } from "./command-line";
import { hasOption, type RefusedOptions } from "./options";
import {
  addressesIn,
  asWritten,
  commandWords,
  each,
  interpreter,
  programName,
  startsAnother,
  unwrapped,
} from "./program-words";
import { textsOf, usuallyReads } from "./shell-command";
import type { Argument } from "./shell-expansion";

interface CommandScope {
  /** The program with the words that say what it is to do, or the whole command. */
  command: string;
  /** Only this very command, letter by letter. */
  isExact?: true;
}

/** They change how a program speaks, not what it does, and let it load no more than the project's own modules. */
const harmlessSetting =
  /^(CI|DEBUG|TZ|LANG|LC_\w+|TERM|COLUMNS|LINES|PORT|(NO|FORCE)_COLOR|CLICOLOR(_FORCE)?|NODE_ENV|LOG_LEVEL|RUST_(LOG|BACKTRACE)|PYTHON(UNBUFFERED|DONTWRITEBYTECODE|UTF8|IOENCODING)|VITE_\w+|NEXT_PUBLIC_\w+|REACT_APP_\w+|CGO_ENABLED|GOOS|GOARCH)=|^PYTHONPATH=(\.|\w[\w/-]*)$/;

/** How many of its words say what a program does. For one that is not here it is the first: "./deploy.sh staging". */
const telling = new Map([
  // Their words are other commands, or the name of a program that runs later.
  ...each("source . eval xargs watch parallel doas sudo busybox cmd trap alias export set declare typeset", "none"),
  ...each("local readonly read hash enable entr flock script strace chroot unshare nsenter systemd-run", "none"),
  ...each("screen tmux vi vim nvim emacs ed ex gdb nodemon concurrently cross-env dotenv direnv nix", "none"),
  ...each("nix-shell expect timeit pdb cprofile profile trace runpy", "none"),
  // One of them can look at a table, and the next one drop it.
  ...each("open xdg-open start man less more info", "none"),
  // What they unpack is seen by nobody before.
  ...each("tar unzip 7z", "none"),
  // Another address can be told anything.
  ...each("wget http https xh aria2c lynx w3m ping dig nslookup host whois traceroute", "none"),
  ...each("psql mysql mariadb sqlite3 mongosh mongo redis-cli clickhouse-client duckdb sqlcmd influx", "none"),
  // They are told names that a project has given to its tasks.
  ...each("make gmake just task ninja rake invoke gradle gradlew mvn mvnw ant bazel tox nox grunt gulp turbo", "all"),
  ...each("nx lerna", "all"),
  // Their words say what to work on.
  ...each("pytest py.test vitest jest eslint stylelint prettier tsc mypy black isort flake8 pylint", "name"),
  ...each("touch mkdir rmdir cp mv ln install zip gzip gunzip chmod ffmpeg convert", "name"),
  ...each("magick pandoc soffice libreoffice sleep wait", "name"),
]);
const runsInContainer = /^(docker|podman|kubectl)( compose)? (exec|run)$/;
const gitRunsWords = /^(clone|bisect|submodule|filter-branch|difftool|mergetool|for-each-repo|hook|config|send-email)$/;
/** Behind these stands another program, with its own words, or a script. */
const handsOn =
  /^(npx|bunx|uvx|pnpx|torchrun|(npm|pnpm|yarn|bun) (exec|x|dlx)|(bundle|composer|mise|dotnet) exec|(uv|poetry|pipx|pipenv|pdm|hatch|rye|pixi|conda|mamba|coverage|streamlit) run|uv tool run|accelerate launch)$/;
const optionsOfHandingOn = /^(-y|--yes|--|--no-install|--quiet|-q|--frozen|--no-sync)$/;
/** With these they start other programs, or write elsewhere. */
const startsOthers = new Map<string, RefusedOptions>([
  [
    "git",
    {
      names: [
        "--exec",
        "--upload-pack",
        "--receive-pack",
        "--template",
        "--open-files-in-pager",
        "--config",
        "--output",
        "--ext-diff",
        "--textconv",
        "--unsafe-paths",
      ],
    },
  ],
  ["npm", { names: ["--script-shell", "--shell", "--git", "--node-options", "--userconfig", "--globalconfig"] }],
  ["cargo", { names: ["--config"] }],
  ["pandoc", { letters: "FLd", names: ["--filter", "--lua-filter", "--defaults", "--pdf-engine"] }],
  ["rsync", { letters: "e", names: ["--rsh", "--rsync-path"] }],
  ["zip", { letters: "T", names: ["--test", "--unzip-command"] }],
]);
/** So does any program, and go writes it with one dash. */
const startsItsValue = /^--?(tool)?exec(ute|-batch)?(=|$)/;

/** Undefined for a command whose words the line alone does not tell, and for one that is handed what could be a program. */
export function scopeOf({ words, settings, isFed }: ActingCommand): CommandScope | undefined {
  const isData = /^python3? -m json\.tool( |$)/.test(textsOf(words).join(" "));
  if ((isFed && !isData) || words.some(({ isUnknown }) => isUnknown)) return undefined;
  const call = unwrapped(textsOf(words));
  const others = [...settings, ...call.settings].filter((setting) => !harmlessSetting.test(setting));
  const scope = others.length === 0 ? scopeOfCall(words.slice(-call.words.length)) : undefined;
  if (scope !== undefined) return { command: scope };
  return exactScopeOf({ words, settings });
}

export function exactScopeOf({ words, settings }: Pick<ActingCommand, "words" | "settings">): CommandScope {
  const exact = [
    ...settings.map((setting) => asWritten(setting)),
    ...words.map((word) => (word.isPattern ? word.text : asWritten(word.text))),
  ].map((word, at) => (at === 0 && word === "." ? "source" : word));
  return { command: exact.join(" "), isExact: true };
}

/** Agents take them in turn for the same program. */
const twins = new Map([
  ["python", "python3"],
  ["pip3", "pip"],
]);

function scopeOfCall([first, ...others]: readonly Argument[]): string | undefined {
  if (!first) return undefined;
  const words = [{ ...first, text: twins.get(first.text) ?? first.text }, ...others];
  const [program = "", ...rest] = textsOf(words);
  const name = programName(program);
  /** A pattern could spell another command. */
  const join = (chosen: readonly string[]) =>
    chosen.every((word, at) => /^[^\s'"*?[{=]+$/.test(word) && !words[at]?.isPattern) ? chosen.join(" ") : undefined;
  if (!program || program.startsWith("-") || startsAnother(name)) return undefined;
  if (telling.get(name) === "none") return undefined;
  const isInterpreter = interpreter.test(name) && !/^(bun|deno)$/.test(name);
  // It was asked about because it does more this time, and that stands somewhere in its words.
  if (usuallyReads(name) && !interpreter.test(name) && !alsoActs.test(name)) return undefined;
  if (hasOption(rest, startsOthers.get(name) ?? { names: [] }) || rest.some((word) => startsItsValue.test(word)))
    return undefined;
  if (name === "curl") return scopeOfRequest(program, rest);
  if (isInterpreter) return scopeOfScript(words, join);
  if (telling.get(name) === "all") return join([program, ...rest]);

  const handing = [1, 2, 3].find((length) => handsOn.test([name, ...rest.slice(0, length - 1)].join(" ")));
  if (handing) {
    let at = handing;
    while (optionsOfHandingOn.test(words[at]?.text ?? "")) at++;
    const handed = scopeOfCall(words.slice(at));
    return handed && [program, ...rest.slice(0, handing - 1), handed].join(" ");
  }

  const many = commandWords([program, ...rest]);
  if (!many)
    return join([program, ...rest.slice(0, 1).filter((word) => telling.get(name) !== "name" && isDeed.test(word))]);
  const deed = many.words.slice(1).filter((word) => !word.startsWith("-"));
  if (name === "git" && (many.words[1]?.startsWith("-") || gitRunsWords.test(deed[0] ?? ""))) return undefined;
  if (name === "go" && deed[0] === "env" && hasOption(rest, { letters: "uw", names: [] })) return undefined;
  if (name === "kubectl" && /secret/i.test(rest.join(" "))) return undefined;
  if (fetches.test([name, ...deed].join(" ")) && rest.some(isSource)) return undefined;
  const isHandedOn = runsInContainer.test([name, ...deed].join(" ")) || deed.some((word) => interpreter.test(word));
  return isHandedOn ? undefined : join(many.words);
}

/** What comes from an address in the line can be anything, and the address can tell its owner anything. */
const fetches =
  /^(git (fetch|pull|remote|ls-remote)|(npm|pnpm|yarn|bun) (install|i|add)|pip[\d.]* install|uv (add|pip install))\b/;
const isSource = (word: string, at: number, words: readonly string[]) =>
  /^[^-].*:\/\/|^[\w.-]+@[\w.-]+:/.test(word) && !/^(-i|--(extra-)?index-url|--registry)$/.test(words[at - 1] ?? "");

/** What they do besides looking has words of its own. */
const alsoActs = /^(npm|pip3?|unzip)$/;
/** Some programs are told by an option what to do: "gpg --list-keys". */
const isDeed = /^([a-z][\w:-]*$|--?[a-z][a-z-]{4})/i;

/** The module or the script counts: another one is another program. */
function scopeOfScript(words: readonly Argument[], join: (chosen: readonly string[]) => string | undefined) {
  const [program = "", ...rest] = textsOf(words);
  const isPython = /py/.test(programName(program));
  const harmless = isPython ? /^-[uBOEsSIqv]+$/ : /^--(no-warnings|test|enable-source-maps)$/;
  const at = rest.findIndex((word) => !harmless.test(word));
  const script = (rest[at] ?? "").replace(/^(\.\/)+(?!-)/, "");
  if (script === "-m" && isPython) {
    const module = scopeOfCall(words.slice(at + 2));
    return module && `${program} -m ${module}`;
  }
  // These are many programs in one, too.
  if (/(^|\/)(manage\.py|artisan|rails|watch)$/.test(script)) return join([program, script, rest[at + 1] ?? ""]);
  // What stands behind any other option can be a program of its own.
  return join([program, script.startsWith("-") ? "" : script]);
}

/** With any other option a request may go elsewhere, or write a file. */
const onlySpeaks =
  /^(-[sSiIvLkfNG46#]+|-X[A-Z]+|-m\d+|--(silent|show-error|include|head|verbose|location|insecure|fail|fail-with-body|no-buffer|get|compressed|http1\.1|no-progress-meter|(max-time|connect-timeout|retry(-delay|-max-time)?|request)=?\w*))$/;
const takesText =
  /^(-[sSiIvLkfNG46#]*[XHdAFmuw]|--(request|header|data(-raw|-binary|-urlencode)?|json|form|user|user-agent|max-time|connect-timeout|retry|retry-delay|retry-max-time|write-out))$/;

/** To the same machine, at the same port, without writing a file. */
function scopeOfRequest(program: string, words: readonly string[]): string | undefined {
  const origins = new Set(addressesIn(words).map((address) => /^https?:\/\/[^/?#]*/i.exec(address)![0]));
  for (let at = 0; at < words.length; at++) {
    const word = words[at]!;
    if (takesText.test(word)) {
      const value = words[++at] ?? "";
      if (/%output|^@/.test(value) && word.includes("w")) return undefined;
    } else if (/^(-\w*o|--output)$/.test(word)) {
      if (words[++at] !== "/dev/null") return undefined;
    } else if (word.startsWith("-") ? !onlySpeaks.test(word) : addressesIn([word]).length === 0) return undefined;
  }
  return origins.size === 1 ? `${program} ${[...origins][0]}` : undefined;
}

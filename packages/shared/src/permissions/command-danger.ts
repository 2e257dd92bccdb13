/** What a person should see before it runs, however often it was allowed: it cannot be taken back. */
import { isShortFor, optionName } from "./options";
import { addressesIn, asWritten, commandWords, each, interpreter, programName, unwrapped } from "./program-words";
import { readShellScript } from "./shell-script";

type Test = (words: readonly string[]) => boolean;
type Danger = true | Test;

const has =
  (...options: string[]): Test =>
  (words) =>
    words.some((word) =>
      options.some((option) =>
        option.startsWith("--")
          ? isShortFor(option, optionName(word))
          : option.startsWith("-")
            ? new RegExp(`^-[A-Za-z]*${option.slice(1)}`).test(word)
            : word === option,
      ),
    );
const says =
  (pattern: RegExp): Test =>
  (words) =>
    pattern.test(words.join(" "));

const changesData = says(
  /\b(drop|truncate|delete|alter|update|replace|grant|revoke|flushall|flushdb|dropDatabase|del)\b/i,
);
/** Words that end something, among the commands of a program that has many. */
const endsThings =
  /(^|-)(delete|destroy|remove|rm|rb|purge|prune|terminate|drop|reset|wipe|kill|uninstall|archive|transfer|revoke|deprovision)(-|$)/;

const isOwnMachine = /^(https?:\/\/)?(localhost|127\.[\d.]+|0\.0\.0\.0|\[::1?\]|[\w-]+\.localhost)([:/?]|$)/i;
/** A request to somebody else's machine that carries more than its address. */
const sends = (words: readonly string[]) => {
  const addresses = addressesIn(words);
  if (addresses.length > 0 && addresses.every((word) => isOwnMachine.test(word))) return false;
  const method = /(?:^| )(?:-X|--request|--method)[ =]?(\w+)/.exec(words.join(" "))?.[1];
  return (
    (method !== undefined && !/^(get|head|options)$/i.test(method)) ||
    words.some((word) =>
      /^-[a-zA-Z]*[dFT]|^--(data|form|json|upload-file|post-(data|file)|body-(data|file))/.test(word),
    )
  );
};

const git: ReadonlyMap<string, Danger> = new Map<string, Danger>([
  ["push", true],
  [
    "clean",
    (words) => has("-e", "--exclude")(words) || !words.some((word) => /^(-[dfqx]*n[dfqx]*|--dry-run)$/i.test(word)),
  ],
  ["reset", has("--hard", "--merge", "--keep")],
  ["rebase", (words) => !words.some((word) => /^--(abort|continue|skip|show-current-patch)$/.test(word))],
  ["rm", (words) => has("-f", "--force")(words) && !words.includes("--cached")],
  // Unless it makes a branch, or goes to one that everybody has, it may throw changes away.
  [
    "checkout",
    (words) =>
      has("-f", "--force")(words) ||
      (!words.some((word) => /^(-b|--orphan|--track|-t)$/.test(word)) &&
        !/^(-|main|master|dev(elop)?)$/.test(words.join(" "))),
  ],
  ["switch", has("-f", "--force", "--discard-changes", "-C", "--force-create")],
  ["restore", (words) => !words.some((word) => /^(--staged|-S)$/.test(word)) || has("-W", "--worktree")(words)],
  ["branch", has("-D", "-d", "--delete", "-f", "--force", "-M")],
  ["tag", has("-d", "--delete", "-f", "--force")],
  ["stash drop", true],
  ["stash clear", true],
  ["worktree remove", true],
  ["reflog expire", true],
  ["reflog delete", true],
  ["filter-branch", true],
  ["filter-repo", true],
  ["update-ref", true],
  ["gc", has("--prune")],
  ["remote remove", true],
  ["remote rm", true],
]);

const isDangerousGit = ([first = "", ...rest]: readonly string[]) => {
  const ofPair = git.get(`${first} ${rest[0]}`);
  const danger = ofPair ?? git.get(first);
  return danger === true || (danger?.(rest) ?? false);
};

const dangers: ReadonlyMap<string, Danger> = new Map<string, Danger>([
  ...each("rm sudo su doas dd shred wipefs fdisk parted truncate unlink srm", true),
  ...each("kill killall pkill xkill skill taskkill", true),
  ...each("shutdown reboot poweroff halt crontab at iptables nft ufw userdel passwd chpasswd", true),
  ...each("ssh scp sftp ftp telnet nc ncat netcat dropdb dropuser", true),
  ...each("del erase rd format diskutil tmutil reg", true),
  ...each("remove-item clear-content stop-process stop-computer restart-computer format-volume", true),
  ...each("chmod chown chgrp", has("-R", "--recursive")),
  ...each("curl wget http https xh", sends),
  [
    "rsync",
    (words) =>
      words.some((word) => /^--(del|remove-)/.test(word)) || words.some((word) => /^[\w.-]+(@[\w.-]+)?:/.test(word)),
  ],
  ["find", says(/(^| )-delete( |$)/)],
  ["rclone", says(/^(sync|move\w*|delete\w*|purge|rmdirs?|cleanup)\b/)],
  ["restic", says(/\b(forget|prune)\b/)],
  ["adb", says(/\b(uninstall|rm|wipe)\b/)],
  ["defaults", says(/\bdelete\b/)],
  ["tar", has("--remove-files")],
  ["zip", has("-m", "--move")],
  ["git", isDangerousGit],
  ...each("psql mysql mariadb sqlite3 mongosh mongo redis-cli clickhouse-client duckdb", changesData),
  ["mysqladmin", says(/\bdrop\b/)],
  ...each(
    "systemctl service launchctl",
    says(/\b(stop|disable|mask|kill|poweroff|reboot|halt|isolate|unload|bootout|remove)\b/),
  ),
  ...each("rails rake", says(/db:(drop|reset|purge|schema:load)/)),
  ["terraform", says(/\b(apply|destroy|import|taint|force-unlock|state (rm|mv|push)|workspace delete)\b/)],
  ["pulumi", says(/\b(up|destroy|cancel)\b/)],
]);

/** What other programs run for somebody: their own options, with a value or without, stand before it. */
function handedOn(name: string, words: readonly string[]): readonly string[] | undefined {
  const afterOptions = (from: number, takesValue: RegExp) => {
    let at = from;
    while (words[at]?.startsWith("-")) at += takesValue.test(words[at]!) ? 2 : 1;
    return words.slice(at);
  };
  if (name === "xargs") return afterOptions(0, /^-[nIPLsdaE]$/);
  if (name === "watch" || name === "parallel") return afterOptions(0, /^-[nj]$/);
  if (/^(npx|bunx|uvx|pnpx)$/.test(name)) return afterOptions(0, /^(-p|--package|--from|--with)$/);
  if (/^(npm|pnpm|yarn|uv|poetry)$/.test(name) && /^(exec|dlx|run)$/.test(words[0] ?? ""))
    return afterOptions(1, /^--with$/);
  const inContainer = /^(compose )?(exec|run)\b/.exec(words.join(" "));
  if (!inContainer || !/^(docker|podman|kubectl)$/.test(name)) return undefined;
  // Behind the container's name.
  return afterOptions(
    inContainer[1] ? 2 : 1,
    /^(-[nuwevpc]|--(namespace|user|workdir|env|volume|publish|name|container))$/,
  )
    .slice(1)
    .filter((word) => word !== "--");
}

/** Of one command, as a shell hands it over. */
function isDangerousCall(given: readonly string[]): boolean {
  const { words } = unwrapped(given);
  const [program = "", ...rest] = words;
  const name = programName(program).replace(/^tofu$/, "terraform");
  if (/^mkfs/.test(name)) return true;
  const danger = dangers.get(name);
  if (danger === true || danger?.(rest)) return true;

  const handed = handedOn(name, rest);
  if (handed && isDangerousCall(handed)) return true;
  if (name === "find") {
    return rest.some((word, at) => /^-(exec|ok)(dir)?$/.test(word) && isDangerousCall(rest.slice(at + 1)));
  }
  if (name === "eval") return dangerousPart(rest.join(" ")) !== undefined;
  if (/sh$|^cmd$/.test(name) && interpreter.test(name)) {
    const script = rest[rest.findIndex((word) => /^-[a-z]*c$/i.test(word)) + 1];
    return script !== undefined && rest[0] !== script && dangerousPart(script) !== undefined;
  }
  if (name === "python" || name === "python3") return says(/manage\.py (flush|reset_db|sqlflush)/)(rest);

  if (name === "git") return false;
  const command = commandWords(words);
  if (!command) return false;
  const deeds = command.words.slice(1).filter((word) => !word.startsWith("-"));
  if (/^(docker|podman)$/.test(name) && deeds.includes("down"))
    return command.rest.some((word) => /^(-v|--volumes|--rmi.*)$/.test(word));
  if (deeds.some((word) => /^(publish|unpublish|deprecate|yank|deploy|drain|login|logout)$/.test(word))) return true;
  if (/^(docker|podman)$/.test(name) && deeds.includes("push")) return true;
  if (name === "gh" || name === "glab") {
    if (deeds[0] === "api")
      return (
        sends(["https://api.example.com", ...command.rest]) ||
        command.rest.some((word) => /^(-f|-F|--field|--raw-field|--input)/.test(word))
      );
    if (deeds.some((word) => /^(merge|close|create|edit|set|rename|lock|run|comment|review)$/.test(word))) return true;
  }
  if (command.rest.some((word) => /^--(delete|force-reset|purge)$/.test(word))) return true;
  // What a package manager has removed, it brings again.
  const isPackages =
    /^(npm|pnpm|yarn|bun|pip[\d.]*|uv|poetry|cargo|conda|gem|bundle|composer|go|dotnet|brew|flutter)$/.test(name);
  return !isPackages && deeds.some((word) => endsThings.test(word));
}

/** The command of the line that cannot be taken back, as it is to be shown. `isHarmless` knows better of some. */
export function dangerousPart(line: string, isHarmless: Test = () => false): string | undefined {
  const script = readShellScript(line);
  if (!script) return guess(line);
  for (const pipeline of script.pipelines) {
    // A variable in front may hold nothing, and then the next word is the program.
    const calls = pipeline.map(({ words }) => {
      const start = words.findIndex(({ isUnknown }) => !isUnknown);
      return words.slice(Math.max(start, 0)).map(({ text }) => text);
    });
    const texts = calls.map((words) => words.map((word) => asWritten(word, plain)).join(" "));
    const found = calls.findIndex((words) => isDangerousCall(words) && !isHarmless(words));
    if (found !== -1) return texts[found];
    // What somebody else's machine answers would run.
    const source = calls.findIndex(([program = ""]) => /^(curl|wget)$/.test(programName(program)));
    const runs = calls.some((words, at) => at > source && runsWhatItGets(words));
    if (source !== -1 && runs) return texts.join(" | ");
  }
  return undefined;
}

/** With a script or a module of its own, it only reads that. */
const runsWhatItGets = ([program = "", ...rest]: readonly string[]) =>
  interpreter.test(programName(program)) &&
  (rest.every((word) => word.startsWith("-")) || rest.some((word) => /^(-\w*s|-|\/dev\/stdin)$/.test(word)));

/** In quotes a pattern would be a name. */
const plain = /^[\w\p{L}\p{N}@%+=:,./~*?[\]{}$-]+$/u;

/** Of a line that is not understood: each place where a program may stand. */
function guess(line: string): string | undefined {
  return line
    .split(/[\n;|&(){}`]+|\b(?:then|do|else)\b/)
    .map((part) => part.trim())
    .find((part) => {
      const words = part.split(/[\s"']+/).filter(Boolean);
      const start = words.findIndex((word) => !/^\w+=|^\$\w+$|^(!|if|elif|while|until|time)$/.test(word));
      return start !== -1 && isDangerousCall(words.slice(start));
    });
}

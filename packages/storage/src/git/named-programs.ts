/** The programs that a repository's own configuration can make git run, and what keeps git from running them. */

/** No option of git's switches these off. Both git and JavaScript understand the expression. */
const SECTIONS = String.raw`(filter|hook|lfs\.(extension|customtransfer))\.`;
export const LIST_NAMED_PROGRAMS = ["config", "-z", "--show-scope", "--name-only", "--get-regexp", `^${SECTIONS}`];

/** Every setting by which a command of git's that only reads may start a program, or reach another machine. */
export const namesProgram = new RegExp(
  "^(" +
    [
      `${SECTIONS}.*`,
      String.raw`core\.(fsmonitor|pager|sshcommand|gitproxy|askpass|alternaterefscommand)`,
      String.raw`diff\.external`,
      String.raw`diff\..*\.(textconv|command)`,
      String.raw`merge\..*\.driver`,
      String.raw`gpg\.(.*\.)?(program|defaultkeycommand)`,
      String.raw`credential\.(.*\.)?helper`,
      // What a partial clone lacks it fetches, and then runs a hook.
      String.raw`remote\..*\.(uploadpack|vcs|promisor|partialclonefilter)`,
      String.raw`extensions\.partialclone`,
      // No program, but `git remote show` would write a server's cookies into any file, a shell's start file too.
      String.raw`http\.(.*\.)?savecookies`,
      String.raw`protocol\.(.*\.)?allow`,
      String.raw`pager\..*`,
      // More settings, which may be written when git has been allowed and still waits.
      String.raw`include(if\..*)?\.path`,
    ].join("|") +
    ")$",
  "is",
);

/** Looking into a submodule would run git there, under a configuration that nobody has read. */
const OVER_SUBMODULES = "--ignore-submodules=dirty";
const PLAIN_DIFF = ["--no-ext-diff", "--no-textconv", OVER_SUBMODULES, "--submodule=short"];
const OPTIONS_OF: Readonly<Record<string, readonly string[]>> = {
  status: [OVER_SUBMODULES],
  diff: PLAIN_DIFF,
  "diff-files": PLAIN_DIFF,
  "diff-index": PLAIN_DIFF,
  log: PLAIN_DIFF,
  show: PLAIN_DIFF,
};

/**
 * `listing` is what git answers to `LIST_NAMED_PROGRAMS`; `args` begin with the command. Filters that the person has set
 * up for all their repositories go on working. Undefined when a name cannot be spelled in a setting.
 */
export function withoutNamedPrograms(listing: string, [command = "", ...rest]: readonly string[]) {
  const named = [...listing.matchAll(/([^\0]+)\0(([^.\0]+)\.[^\0]*)\.[^.\0]+\0|[^\0]+\0[^\0]+\0/g)].flatMap(
    ([, scope, section, kind]) => (section ? [{ section, kind, isOwn: scope === "global" || scope === "system" }] : []),
  );
  // The person's own filter for large files would run what the repository names for it.
  const distrustsAll = named.some(({ kind, isOwn }) => kind === "lfs" && !isOwn);
  const settings = new Set(["submodule.recurse=false", "status.submoduleSummary=false", "log.showSignature=false"]);
  for (const { section, kind, isOwn } of named) {
    if (kind === "lfs" || (kind === "filter" && isOwn && !distrustsAll)) continue;
    if (section.includes("=")) return undefined;
    const values = kind === "hook" ? ["enabled=false"] : ["clean=", "smudge=", "process=", "required=false"];
    for (const value of values) settings.add(`${section}.${value}`);
  }
  return { settings: [...settings], args: [command, ...(OPTIONS_OF[command] ?? []), ...rest] };
}

/** Languages, their packages, and what builds and checks a project. */
import { having, optionName } from "../options";
import type { Argument } from "../shell-expansion";
import { onlyAs, textsOf, toldItsVersion, type Look } from "./looks";
import { ofBun, ofCorepack, ofDeno, ofLanguageManagers, ofNpm, ofPnpm, ofUv, ofYarn } from "./obeyed-files";
import {
  always,
  anyOf,
  behindOptions,
  byName,
  namingAddress,
  programs,
  saying,
  usual,
  withWhatItStarts,
  type Memory,
  type Row,
  type Programs,
} from "./program";

/** These are many programs in one, of which the next word names one. */
const manyInOne = /(^|\/)(manage\.py|artisan|rails|watch)$/;
const harmlessPart = /^(runserver|serve|makemigrations|showmigrations|collectstatic|check|test|route:list)$/;

/** The script counts: another one is another program. */
const byScript =
  (harmless = /^$/): Memory =>
  ({ name, rest }) => {
    const at = rest.findIndex((word) => !harmless.test(word));
    const script = (rest[at] ?? "").replace(/^(\.\/)+(?!-)/, "");
    // What stands behind any other option can be a program of its own.
    if (!script || script.startsWith("-")) return undefined;
    if (!manyInOne.test(script)) return [...name, script].join(" ");
    const part = rest[at + 1] ?? "";
    return harmlessPart.test(part) ? [...name, script, part].join(" ") : undefined;
  };
/** A line of its own can stand behind an option. */
const shell: Row = {
  runsScripts: true,
  starts: (words) => words.filter((_, at) => /^-[a-z]*c$/i.test(words[at - 1] ?? "")),
  remembered: byScript(),
};
/**
 * The shells of Windows take a line behind "/c" or "-Command", or as it stands, and so they have no kind to be
 * remembered.
 */
const windowsShell: Row = {
  runsScripts: true,
  // What it is to run cannot be read.
  dangerous: (words) => words.some((word) => /^-(ec?|enc|encodedcommand)$/i.test(word)),
  starts(words) {
    const at = words.findIndex((word) => /^(\/[ck]|-c(ommand)?)$/i.test(word));
    return [
      words
        .slice(at + 1)
        .join(" ")
        .replace(at === -1 ? /^(-\w+ )+/ : "", ""),
    ];
  },
};
const language: Row = { obeys: ofLanguageManagers, runsScripts: true, remembered: byScript() };
const javascript: Row = { ...language, remembered: byScript(/^--(no-warnings|test|enable-source-maps)$/) };
const ownOption = /^-[uBOEsSIqv]+$/;
const python: Row = {
  obeys: ofLanguageManagers,
  runsScripts: true,
  dangerous: saying(/manage\.py (flush|reset_db|sqlflush)/),
  remembered(call, remember) {
    const at = call.rest.findIndex((word) => !ownOption.test(word));
    if (call.rest[at] !== "-m") return byScript(ownOption)(call, remember);
    const module = remember(call.rest.slice(at + 1));
    return module && [...call.name, "-m", module].join(" ");
  },
};

/** Behind these stands another program, with its own words. */
const otherProgram = behindOptions(
  /^(-p|--package|--from|--with)$/,
  /^(-y|--yes|--|--no-install|--quiet|-q|--frozen|--no-sync|-p|--package|--from|--with)$/,
);
const runsPrograms: Row = { starts: otherProgram, remembered: withWhatItStarts(otherProgram) };

const asksOthers: Row = { dangerous: always };
/** Where everybody gets packages from. */
const fetches: Row = { remembered: byName, unless: anyOf(namingAddress, having("-g --global")) };
/** A project names its own tasks, and some run a program of any name in their place. */
const runsTasks: Row = {
  dangerous: ([task = ""]) => /^(publish|unpublish|deprecate|yank|deploy|drain|login|logout)$/.test(task),
  starts: behindOptions(),
  remembered: ({ name, rest: [task = "-"] }) =>
    task.startsWith("-") || code.get(task)?.runsScripts ? undefined : [...name, task].join(" "),
};
const javascriptPackages = {
  "install i add ci uninstall remove rm update up upgrade audit dedupe prune link rebuild why": fetches,
  "init create pack start test t build dev lint": usual,
  "publish unpublish deprecate deploy login logout": asksOthers,
  "run run-script": runsTasks,
  "exec x dlx": runsPrograms,
};

/** npm takes each of its settings as an option, and among them are programs to start and the server to ask. */
const npmOptions = new Set(
  (
    "-a --all -g --global -l --long -p --parseable -s --silent -w --workspace --workspaces " +
    "--depth --dev --include --json --omit --production"
  ).split(" "),
);
/** A package, a version of it, or a field. Addresses, folders and repositories would be fetched and unpacked. */
const npmOperand = /^(@[\w.~-]+\/)?\w[\w.~-]*(@[\w.^~*+-]+)?$/;

function asksNpm(words: readonly Argument[]): Look | undefined {
  const isKnown = textsOf(words).every((word) =>
    word.startsWith("-") ? npmOptions.has(optionName(word)) : npmOperand.test(word),
  );
  return isKnown ? { paths: [], sends: true } : undefined;
}
/** Without a package, it takes the name from the project, where it may be a repository to fetch. */
function looksUpPackage(words: readonly Argument[]): Look | undefined {
  const [first, second] = textsOf(words);
  const named = first === "--json" ? second : first;
  return !named || /^(-.*|true|false|null)$/.test(named) ? undefined : asksNpm(words);
}

export const code: Programs = programs({
  "bash sh zsh dash mksh ksh fish tcsh csh ash": shell,
  "cmd powershell pwsh": windowsShell,
  "nodejs tsx ts-node vite-node": javascript,
  node: { ...javascript, reads: onlyAs(/^(--version|-v)$/) },
  python3: { ...python, reads: onlyAs(/^(--version|-V)$/) },
  python: "python3",
  "python2 ipython pypy pypy3 py": python,
  "ruby perl php lua julia java": { ...language, reads: toldItsVersion },
  "javac gcc g++ clang cmake": { reads: toldItsVersion },
  "luajit rscript groovy tclsh osascript": language,

  npm: {
    obeys: [ofNpm, ofCorepack, ...ofLanguageManagers],
    // Each setting of npm can be an option, and among them are programs to start.
    unless: having("--script-shell --shell --git --node-options --userconfig --globalconfig"),
    reads: toldItsVersion,
    commands: {
      ...javascriptPackages,
      "list ls outdated": { reads: asksNpm, ...usual },
      "view info": { reads: looksUpPackage, ...usual },
    },
  },
  pnpm: { obeys: [ofNpm, ofPnpm, ofCorepack, ...ofLanguageManagers], commands: javascriptPackages },
  "yarn yarnpkg": { obeys: [ofNpm, ofYarn, ofCorepack, ...ofLanguageManagers], commands: javascriptPackages },
  bun: {
    obeys: [ofBun, ...ofLanguageManagers],
    runsScripts: true,
    reads: onlyAs(/^--version$/),
    commands: { ...javascriptPackages, pm: { reads: onlyAs(/^ls$/) } },
  },
  deno: {
    obeys: [ofDeno, ...ofLanguageManagers],
    runsScripts: true,
    commands: { "test fmt lint check": usual, "task run": runsTasks },
  },
  npx: { ...runsPrograms, obeys: [ofNpm, ofCorepack, ...ofLanguageManagers] },
  pnpx: { ...runsPrograms, obeys: [ofNpm, ofPnpm, ofCorepack, ...ofLanguageManagers] },
  bunx: { ...runsPrograms, obeys: [ofBun, ofNpm, ...ofLanguageManagers] },
  uvx: { ...runsPrograms, obeys: [ofUv, ...ofLanguageManagers] },
  torchrun: runsPrograms,
  pip: {
    obeys: ofLanguageManagers,
    reads: onlyAs(/^(--version|(list|freeze)( --\w[\w-]*)*|show( [\w.-]+)+)$/),
    commands: { "install uninstall download wheel check": fetches },
  },
  pip3: "pip",
  uv: {
    obeys: [ofUv, ...ofLanguageManagers],
    commands: {
      "venv add remove sync lock init tree": fetches,
      pip: { commands: { "install uninstall sync list show freeze check": fetches } },
      tool: { commands: { run: runsPrograms, "install list": usual } },
      run: runsPrograms,
      publish: asksOthers,
    },
  },
  "poetry pipenv pdm hatch rye pixi conda mamba pipx coverage streamlit bundle composer mise dotnet accelerate": {
    commands: {
      "install add update remove require restore lock sync list build test clean": usual,
      "run exec launch": runsPrograms,
      "publish deploy": asksOthers,
    },
  },
  cargo: {
    commands: {
      "build test check clippy fmt run bench doc add remove update install": usual,
      "publish yank login logout": asksOthers,
    },
  },
  go: {
    commands: {
      "build test vet fmt get install list version": usual,
      env: { remembered: byName, unless: having("-u -w") },
      mod: { commands: { "tidy download verify": usual } },
    },
  },
  "brew gem flutter dart": {
    commands: { "install update upgrade list info search": usual, "publish push": asksOthers },
  },

  // The words of these programs say on what to work.
  "pytest py.test vitest jest eslint stylelint prettier tsc mypy black isort flake8 pylint": usual,
  // A second file is the one that it writes.
  "json.tool": { remembered: byName, unless: (words) => words.filter((word) => !word.startsWith("-")).length > 1 },
  "vite next": { commands: { "build dev preview start": usual } },
  playwright: { commands: { test: usual } },
  ruff: { commands: { "check format": usual } },
  jupyter: { commands: { nbconvert: usual } },
  "bibtex biber": usual,
  "xelatex pdflatex lualatex": { remembered: byName, unless: saying(/shell-escape|write18|-output/) },
  latexmk: { remembered: byName, unless: saying(/(^| )-([cCer]( |$)|\w*latex=)/) },
  "rails rake": { dangerous: saying(/db:(drop|reset|purge|schema:load)/) },
});

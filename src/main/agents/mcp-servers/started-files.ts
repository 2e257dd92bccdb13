/** Which further programs of a project run with one of its programs: what that imports, or starts by its name. */
import { realpathSync, statSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { readPlainFileSync } from "@riziro/storage/files";
import { isRecord, parseJson } from "@riziro/shared";

/** A server with more than these is a product of its own, which is built before it runs. */
const MOST_FILES = 300;
const MOST_BYTES = 16 * 1024 * 1024;
/** Of other files, in all of them. */
const MOST_NAMES = 3000;
const LARGEST_READ = 2 * 1024 * 1024;

/** What an import may leave out. */
const ENDINGS = ["", ".js", ".mjs", ".cjs", ".ts", ".mts", ".tsx", ".jsx", "/index.js", "/index.mjs", "/index.ts"];
const betweenWords = /[\s"'`()<>|;,&=]+/;
/** As it stands in a program: a path, or a program's own name. */
const isNamedFile = /^(\.{1,2}\/.|[^/].*\.([cm]?[jt]sx?|py|sh|rb|pl|php|lua)$)/s;
const LONGEST_NAME = 300;
const packageInQuotes = /(?:from|import|require\()\s{0,9}["']((?:@[\w.-]{1,99}\/)?[\w-][\w.-]{0,99})["'/]/g;
/** "from .a.b import c" as well as "import a.b, c as d". */
const importOfPython =
  /^[ \t]{0,99}(?:from[ \t]{1,9}(\.{0,9})((?!\.)[\w.]{0,200})[ \t]{1,9}import[ \t]{1,9}(?:\(([^)]{0,9999})|([^#\n]{1,999}))|import[ \t]{1,9}([^#\n]{1,999}))/gm;

/** Python looks beside the first program before anywhere else, also for what its own modules import. */
const pythonModules = (
  "abc argparse array ast asyncio atexit base64 bisect calendar codecs collections colorsys concurrent contextlib " +
  "contextvars copy copyreg csv ctypes dataclasses datetime decimal difflib dis email enum errno fcntl fnmatch fractions " +
  "functools gc getpass gettext glob grp gzip hashlib heapq hmac html http importlib inspect io ipaddress itertools json " +
  "keyword linecache locale logging lzma math mimetypes multiprocessing netrc numbers opcode operator os pathlib pickle " +
  "pkgutil platform posixpath pprint queue quopri random re reprlib resource sched secrets select selectors shlex shutil " +
  "signal site socket sqlite3 ssl stat string stringprep struct subprocess sys sysconfig tempfile textwrap threading time " +
  "token tokenize traceback types typing typing_extensions unicodedata unittest urllib uuid warnings weakref xml zipfile zlib"
).split(" ");

/** All paths count from `folder`, where the programs start. The words may name more of them, without their endings. */
export function filesStartedBy(
  programs: readonly string[],
  words: readonly string[],
  folder: string,
): ReadonlySet<string> {
  const isFile = (path: string) => statSync(join(folder, path), { throwIfNoEntry: false })?.isFile() === true;
  const found = new Set<string>();
  const add = (paths: Iterable<string>) => {
    for (const path of new Set(paths)) if (!path.startsWith("..") && isFile(path)) found.add(path);
  };
  const readText = (path: string) => textOf(join(folder, path));
  add(programs);
  add(words.flatMap((word) => modulesNamed(join(word), readText).filter((path) => path !== join(word))));
  const first = [...found];

  let bytes = 0;
  let names = 0;
  for (const file of found) {
    // What is installed there no agent changes unasked.
    if (/(^|\/)(node_modules|site-packages)\//.test(file)) continue;
    const text = readText(file);
    const words = text.split(betweenWords).filter((word) => word.length < LONGEST_NAME && isNamedFile.test(word));
    const imported = new Set([...text.matchAll(packageInQuotes)].map(([, name]) => name!));
    const packages = [...imported].slice(0, MOST_FILES).map((name) => linkedPackage(name, folder));
    const starts = [dirname(file), "."];
    const named = new Set([
      ...words.flatMap((name) => starts.map((start) => join(start, name))),
      ...packages.filter((place) => place !== undefined),
    ]);
    const modules = file.endsWith(".py")
      ? new Set(modulesOfPython(text, [dirname(file), ...first.map((one) => dirname(one)), "."]))
      : [];
    bytes += text.length;
    names += named.size + [...modules].length;
    if (found.size > MOST_FILES || bytes > MOST_BYTES || names > MOST_NAMES) break;
    for (const path of named) add(modulesNamed(path, readText));
    add(modules);
    if (file.endsWith(".py") && first.includes(file)) {
      add(pythonModules.flatMap((name) => modulesAt(join(dirname(file), name))));
    }
  }
  return found;
}

function modulesNamed(path: string, readText: (path: string) => string): string[] {
  // Sources are imported by the names that they will have.
  const files = [...ENDINGS.map((ending) => path + ending), path.replace(/js(x?)$/, "ts$1")];
  const described = parseJson(readText(join(path, "package.json")));
  if (!isRecord(described)) return files;
  const { main, module, exports, bin } = described;
  const named = JSON.stringify([main, module, exports, bin]).split(/[^\w./@-]+/);
  return [...files, ...named.filter(Boolean).flatMap((name) => ENDINGS.map((ending) => join(path, name) + ending))];
}

/** Packages of the same project lie among the installed ones as links. */
function linkedPackage(name: string, folder: string): string | undefined {
  try {
    const place = relative(realpathSync(folder), realpathSync(join(folder, "node_modules", name))).replaceAll(
      "\\",
      "/",
    );
    return /^\.\.|node_modules/.test(place) ? undefined : place;
  } catch {
    return undefined;
  }
}

const modulesAt = (path: string) => [`${path}.py`, join(path, "__init__.py")];

function modulesOfPython(text: string, starts: readonly string[]): string[] {
  return [...text.matchAll(importOfPython)].flatMap(([, dots = "", from = "", inBrackets, taken, imported]) => {
    const names = (inBrackets ?? taken ?? imported!).split(",").map((name) => name.trim().split(/\s/, 1)[0]!);
    const modules = imported ? names : [from, ...names.map((name) => (from ? `${from}.${name}` : name))];
    const folders = dots ? [join(starts[0]!, ...Array.from(dots.slice(1), () => ".."))] : [...new Set(starts)];
    return modules.flatMap((module) => {
      const steps = module.split(".").filter(Boolean);
      // Every package on the way runs, too.
      return steps.flatMap((_, at) => folders.flatMap((start) => modulesAt(join(start, ...steps.slice(0, at + 1)))));
    });
  });
}

function textOf(file: string): string {
  try {
    return readPlainFileSync(file, LARGEST_READ, { followsLinks: true }).toString();
  } catch {
    return "";
  }
}

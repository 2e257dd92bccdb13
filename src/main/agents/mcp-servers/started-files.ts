/** Which further programs of a project run with one of its programs: what that imports, or starts by its name. */
import { statSync } from "node:fs";
import { dirname, join } from "node:path";
import { readPlainFileSync } from "@riziro/storage/files";

const LARGEST_READ = 2 * 1024 * 1024;
/** A server with more than these is a product of its own, which is built before it runs. */
const MOST_FILES = 1000;

/** What an import may leave out. */
const ENDINGS = ["", ".js", ".mjs", ".cjs", ".ts", ".mts", ".tsx", ".jsx", "/index.js", "/index.mjs", "/index.ts"];
/** Written in quotes, or as a word of a shell. */
const namedFile = /(?:\.{1,2}\/[^\s"'`()<>|;,&]+|[^\s"'`()<>|;,&=]+\.(?:[cm]?[jt]sx?|py|sh|rb|pl|php|lua))(?![\w.])/g;
/** "from .a.b import c" as well as "import a.b, c as d". */
const importOfPython = /^[ \t]*(?:from[ \t]+(\.*)([\w.]*)[ \t]+import[ \t]+\(?([^#)]*)|import[ \t]+([^#\n]+))/gm;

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

/** All paths count from `folder`, where the programs start. */
export function filesStartedBy(programs: readonly string[], folder: string): ReadonlySet<string> {
  const found = new Set(programs);
  const isFile = (path: string) => statSync(join(folder, path), { throwIfNoEntry: false })?.isFile() === true;
  for (const file of found) {
    if (found.size > MOST_FILES) break;
    // What is installed there no agent changes unasked.
    if (/(^|\/)(node_modules|site-packages)\//.test(file)) continue;
    const text = textOf(join(folder, file));
    const named = file.endsWith(".py")
      ? modulesIn(text, [dirname(file), ...new Set(programs.map((first) => dirname(first))), "."])
      : [];
    if (file.endsWith(".py") && programs.includes(file)) {
      named.push(...pythonModules.flatMap((name) => modulesAt(join(dirname(file), name))));
    }
    for (const [name] of text.matchAll(namedFile)) {
      for (const start of [dirname(file), "."]) {
        // Sources are imported by the names that they will have.
        const path = join(start, name);
        named.push(...ENDINGS.map((ending) => path + ending), path.replace(/js(x?)$/, "ts$1"));
      }
    }
    for (const path of new Set(named)) if (!path.startsWith("..") && isFile(path)) found.add(path);
  }
  return found;
}

const modulesAt = (path: string) => [`${path}.py`, join(path, "__init__.py")];

function modulesIn(text: string, starts: readonly string[]): string[] {
  return [...text.matchAll(importOfPython)].flatMap(([, dots = "", from = "", taken = "", imported = ""]) => {
    const names = (imported || taken).split(",").map((name) => name.trim().split(/\s/, 1)[0]!);
    const modules = imported ? names : [from, ...names.map((name) => (from ? `${from}.${name}` : name))];
    const folders = dots ? [join(starts[0]!, ...Array.from(dots.slice(1), () => ".."))] : starts;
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

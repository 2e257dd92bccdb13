/**
 * What a server's start reads in the project's folder and does as told there. The command stays the same when a pull, or an
 * agent, puts another program behind it, or beside it.
 */
import { createHash } from "node:crypto";
import { statSync } from "node:fs";
import { isAbsolute, join, relative } from "node:path";
import { fileStamp, readPlainFileSync } from "@riziro/storage/files";
import { isRecord, parseJson } from "@riziro/shared";
import { obeyedBy } from "@riziro/shared/permissions";
import { filesStartedBy } from "./started-files";

const takesPackages = /^(npx|npm|pnpm|pnpx|yarn|yarnpkg|bunx?)$/;
const takesModules = /^(python[\d.]*|py|uvx?)$/;
/** Other files are what the server works on, and change with its work. */
const isProgram = /(^|\/)[^./]+$|\.([cm]?[jt]sx?|pyz?|rb|sh|bash|pl|php|lua|jar|ps1|cmd|bat|exe|wasm)$/i;

/** With `/`, and by each file a digest of what counts in it. Undefined when there is none. */
export function obeyedFiles(
  { command, args = [] }: { command: string; args?: readonly string[] },
  folder: string,
): Record<string, string> | undefined {
  const programs = [command, ...args].map((word) => word.replace(/^.*[\\/]|\.(exe|cmd)$/gi, "").toLowerCase());
  const launches = (kind: RegExp) => programs.some((name) => kind.test(name));
  const files = new Map<string, string>();
  function add(path: string, digest = digestOf): void {
    const place = relative(folder, isAbsolute(path) ? path : join(folder, path)).replaceAll("\\", "/");
    if (!place || place.startsWith("..") || isAbsolute(place)) return;
    const found = digest(join(folder, place));
    if (found) files.set(place, found);
  }

  // "--import=x" names one too.
  const words = [command, ...args].flatMap((word) => [word, word.replace(/^[^=]*=/, "")]);
  for (const path of new Set(words)) if (isProgram.test(path)) add(path);
  const named = args.filter((word) => /^[@\w]/.test(word));
  if (launches(takesModules)) {
    for (const word of named) {
      const module = word.replaceAll(".", "/");
      for (const end of [".py", "/__main__.py", "/__init__.py"]) add(module + end);
    }
  }
  // "node server" is one without its ending.
  const mayBeProgram = (word: string) => /^[.\w]/.test(word) && !isAbsolute(word);
  for (const file of filesStartedBy([...files.keys()], args.filter(mayBeProgram), folder)) add(file);
  // Each word can be a program that the one before it starts.
  for (const at of programs.keys()) {
    for (const { names } of obeyedBy(programs.slice(at))) for (const name of names) add(name);
  }
  if (launches(takesPackages)) {
    add("package.json", (file) => digestOfPackage(file, args));
    for (const word of named) {
      const name = word.replace(/(?<=.)@[^/]*$/, "");
      add(`node_modules/.bin/${name.replace(/^@.*\//, "")}`);
      add(`node_modules/${name}/package.json`);
    }
  }
  return files.size > 0 ? Object.fromEntries([...files].sort(([one], [other]) => (one < other ? -1 : 1))) : undefined;
}

const hashOf = (content: string | Buffer) => `#${createHash("sha256").update(content).digest("hex").slice(0, 32)}`;

/** A whole program can be behind a word. It is known by its time and size when reading it would take seconds. */
const LARGEST_READ = 64 * 1024 * 1024;

function digestOf(file: string): string | undefined {
  try {
    const found = statSync(file);
    if (!found.isFile()) return undefined;
    if (found.size > LARGEST_READ) return hashOf(fileStamp(file) ?? "");
    return hashOf(readPlainFileSync(file, LARGEST_READ, { followsLinks: true }));
  } catch {
    return undefined;
  }
}

/** Of a file that changes with every dependency, what decides about these words. */
function digestOfPackage(file: string, words: readonly string[]): string | undefined {
  if (!statSync(file, { throwIfNoEntry: false })?.isFile()) return undefined;
  const stored = parseJson(readPlainFileSync(file, LARGEST_READ, { followsLinks: true }).toString());
  if (!isRecord(stored)) return undefined;
  const { name, bin, main, exports, packageManager, workspaces } = stored;
  const named = ["scripts", "dependencies", "devDependencies", "optionalDependencies"].flatMap((list) =>
    Object.entries(isRecord(stored[list]) ? stored[list] : {}).filter(([key]) =>
      words.some((word) => word === key || word.startsWith(`${key}@`)),
    ),
  );
  return hashOf(JSON.stringify([name, bin, main, exports, packageManager, workspaces, named]));
}

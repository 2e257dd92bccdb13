/**
 * Node.js reads, compiles and runs a package and all that it imports in one go; for pi's library the host would stand
 * still for most of a second. Here the same modules are loaded in the same order, from the leaves up, and other work goes
 * on between two of them. The `import()` that follows finds them done.
 */
import { existsSync, readFileSync } from "node:fs";
import { createRequire, isBuiltin } from "node:module";
import path from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { fileURLToPath, pathToFileURL } from "node:url";

const SLICE_MS = 4;
/**
 * Only what begins a line, or a statement of minified code: anything indented may be meant for later, or never. What is
 * missed loads with its importer.
 */
const IMPORT = /(?:^|;)(?:import|export)\b(?:[^;"'`()=]*?\bfrom)?\s*["']([^"'\n]+)["']/gm;
const REQUIRE = /^(?:(?:const|let|var|module\.exports|exports\.|\})[^\n(]*=\s*)require\(["']([^"'\n]+)["']\)/gm;

const require = createRequire(import.meta.url);

/** The order in which modules were met; Infinity once they are loaded. */
const met = new Map<string, number>();
/** By specifier: every turn asks for the same ones. */
const loads = new Map<string, Promise<void>>();
let queue = Promise.resolve();
let resolveFrom: typeof import("import-meta-resolve").resolve;

/** Never rejects: whatever goes wrong here, the real import either manages without it or tells of it. */
export function preload(specifier: string): Promise<void> {
  if (!loads.has(specifier)) {
    queue = queue
      .then(async () => {
        ({ resolve: resolveFrom } = await import("import-meta-resolve"));
        await walk(fileURLToPath(import.meta.resolve(specifier)));
      })
      .catch((error: unknown) => console.warn(`[Agent Runtime] 分片加载 ${specifier} 失败，改为整体加载:`, error));
    loads.set(specifier, queue);
  }
  return loads.get(specifier)!;
}

async function walk(entry: string): Promise<void> {
  const unloaded: string[] = [];
  let sliceBegan = performance.now();

  async function letOthersWork(): Promise<void> {
    if (performance.now() - sliceBegan < SLICE_MS) return;
    await nextTurn();
    sliceBegan = performance.now();
  }

  /** Returns the earliest unloaded module that the file leads back to. */
  async function visit(file: string): Promise<number> {
    const own = met.size;
    met.set(file, own);
    unloaded.push(file);
    await letOthersWork();
    let earliest = own;
    for (const next of dependenciesOf(file)) earliest = Math.min(earliest, met.get(next) ?? (await visit(next)));
    // Modules that import each other may work only when entered where their package enters them, so they go as one.
    if (earliest < own) return earliest;
    await letOthersWork();
    require(file);
    for (const loaded of unloaded.splice(unloaded.lastIndexOf(file))) met.set(loaded, Infinity);
    return Infinity;
  }

  if (!met.has(entry)) await visit(entry);
}

function dependenciesOf(file: string): string[] {
  const source = readFileSync(file, "latin1");
  const named = (pattern: RegExp) =>
    [...source.matchAll(pattern)].map((match) => match[1]!).filter((name) => !isBuiltin(name));
  const imported = named(IMPORT).map((name) => () => resolveImport(name, file));
  const required = imported.length > 0 ? [] : named(REQUIRE).map((name) => () => createRequire(file).resolve(name));
  return [...imported, ...required].flatMap((resolve) => {
    try {
      const found = resolve();
      return /\.[cm]?js$/.test(found) && (met.has(found) || existsSync(found)) ? [found] : [];
    } catch {
      return []; // It only looked like an import, or cannot be found from here.
    }
  });
}

/** By the rules for imports: a package may have other files, or another copy, for who requires it. */
function resolveImport(name: string, importer: string): string {
  if (name.startsWith(".")) return path.resolve(path.dirname(importer), name);
  return fileURLToPath(resolveFrom(name, pathToFileURL(importer).href));
}

/*
 * Bundles the host in memory and reads from the result which libraries load with an entry and
 * which wait for an `import()`. Both tests share one build, started by whichever runs first.
 */
import { build, type Metafile } from "esbuild";
import { expect, test } from "vitest";
import { hostBundle } from "../../tools/build/bundles.mjs";
import { knowsLinks } from "../../tools/testing/wine";

/** The libraries of all that is read as soon as `entry` is loaded. What is imported with `import()` comes later. */
function librariesOf({ outputs }: Metafile, entry: string): string[] {
  const files = Object.keys(outputs).filter((file) => outputs[file]!.entryPoint === entry);
  // The loop also visits files pushed while it runs, so it follows imports of imports. The check
  // for known files ends it where they form a circle.
  for (const file of files) {
    for (const { path, kind } of outputs[file]!.imports) {
      if (kind === "import-statement" && path in outputs && !files.includes(path)) files.push(path);
    }
  }
  const sources = files.flatMap((file) => Object.keys(outputs[file]!.inputs));
  const names = sources.map((source) => /^node_modules\/((?:@[^/]+\/)?[^/]+)/.exec(source)?.[1]);
  return [...new Set(names)].filter((name) => name !== undefined).sort();
}

/**
 * esbuild takes either `outfile` or `outdir`, and a split bundle of several files needs the
 * folder.
 */
const { outfile: _, ...options } = hostBundle();
let built: ReturnType<typeof bundle> | undefined;
const bundle = () => build({ ...options, outdir: "dist/main", splitting: true, write: false, metafile: true });

// The packages are links.
test.runIf(knowsLinks)(
  "every start waits for these libraries alone; a new one is imported when it is first needed",
  async () => {
    const { metafile } = await (built ??= bundle());
    const beforeTheBrowser = librariesOf(metafile, "src/main/run.ts");
    expect(beforeTheBrowser).toEqual(["ws"]);
    const withTheFeatures = librariesOf(metafile, "src/main/app.ts");
    expect(withTheFeatures.filter((name) => !beforeTheBrowser.includes(name))).toEqual([
      "@csstools/css-parser-algorithms",
      "@csstools/css-tokenizer",
      "diff",
      "luxon",
      "node-diff3",
      "zod",
    ]);
  },
);

test.runIf(knowsLinks)(
  "a library in the older module form is taken by its default export: bundled, it has no other",
  async () => {
    const { metafile, outputFiles } = await (built ??= bundle());
    const hasOthers = (file: string) =>
      metafile.outputs[`dist/main/${file}`]!.exports.some((name) => name !== "default");
    // Finds places that unpack an awaited import at once, as in `{default:a}=await
    // import("./x.js")`. The pattern allows no spaces around the equals sign.
    const taken = outputFiles.flatMap(({ text }) => [...text.matchAll(/\{([^{}]*)\}=await import\("\.\/([^"]+)"\)/g)]);
    // Without a single match the next check would pass on an empty list and prove nothing.
    expect(taken.length).toBeGreaterThan(0);
    // Where a file exports only its default, `{default:a}` passes, while `{parse:a}` would be
    // undefined when it runs and is listed here.
    expect(taken.filter(([, names, file]) => !hasOthers(file!) && !names!.startsWith("default:"))).toEqual([]);
  },
);

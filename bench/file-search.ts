/*
 * Times the file search behind "@" in a repository of 20,000 files, against git ls-files there.
 * Every search goes from the page through the desktop API and back. One session records
 * everything: the very first search is kept apart, and the two measurements read either it or the
 * later samples.
 */
import { startAgent, type Agent } from "../e2e/frame/agent";
import { commitFiles, gitIn } from "../tools/sample-repository";
import { once, type Measurement } from "./measurement";
import { workWith } from "./work-with";

const FILES = 20_000;
/**
 * Names a file that exists, part-25/area-345/report-12345.ts, so every beginning of it finds
 * something.
 */
const TYPED = "report-12345";

/** As the composer asks with each letter after the "@", from the page and back. */
async function measure({ page, cwd: project }: Agent) {
  const names = Array.from(
    { length: FILES },
    (_, index) => `part-${index % 40}/area-${index % 1000}/report-${index}.ts`,
  );
  commitFiles(project, Object.fromEntries(names.map((name) => [name, "export {};\n"])));
  const search = (query: string) =>
    page.evaluate(
      async ([root, typed]) => {
        const startedAt = performance.now();
        const { total } = await window.desktopAPI.searchWorkspaceFiles(root, typed);
        if (total === 0) throw new Error("没有找到文件");
        return performance.now() - startedAt;
      },
      [project, query] as const,
    );
  const first = await search("r");
  const [ours, bare]: [number[], number[]] = [[], []];
  // Types the 12 letters three times over: sample 0 asks for "r", sample 11 for the whole word,
  // and sample 12 for "r" again. That makes 36 samples.
  for (let sample = 0; sample < 3 * TYPED.length; sample++) {
    ours.push(await search(TYPED.slice(0, 1 + (sample % TYPED.length))));
    const startedAt = performance.now();
    gitIn(project, "ls-files");
    bare.push(performance.now() - startedAt);
  }
  return { first, ours, bare };
}

const recording = once(async () => workWith(await startAgent({ project: true }), measure));

export const fileSearch: Measurement[] = [
  { title: "用 @ 在 20,000 个文件中查找，每个字母", bare: "git ls-files", aim: { atMostTimesBare: 2 }, run: recording },
  {
    title: "用 @ 在 20,000 个文件中查找，第一次",
    bare: "git ls-files",
    aim: { atMostMs: 250 },
    run: () => recording().then(({ first, bare }) => ({ ours: [first], bare })),
  },
];

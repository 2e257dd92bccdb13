import { createHash } from "node:crypto";
import { basename, dirname, isAbsolute, join, relative, sep } from "node:path";
import type { ShadowCaptureRoot } from "./records";

export type ShadowPaths = ReturnType<typeof shadowPathsOf>;

/** Such an id can be the name of a folder, of a subtree and of a ref. */
const isSafeShadowId = (id: string) => /^[\w-]{1,128}$/.test(id);

/** What a workspace keeps under the folder of all shadow repositories. */
export function shadowPathsOf(shadowDir: string, workspaceId: string) {
  if (!isSafeShadowId(workspaceId)) throw new Error(`工作区标识无法生成安全 ref：${workspaceId}`);
  const at = (name: string) => join(shadowDir, workspaceId, name);
  return {
    baseDir: at("."),
    repoDir: at("repo.git"),
    tempDir: at("tmp"),
    journalPath: at("capture-journal.json"),
    manifestPath: at("manifest.json"),
    attributionsPath: at("attributions.jsonl"),
    runningTurnsDir: at("running-turns"),
    forksPath: at("forks.jsonl"),
    restorePath: at("restore.json"),
    thinnedPath: at("bytes-after-thinning"),
    headRef: `refs/workspaces/${workspaceId}`,
  };
}

/** With "/", and empty for the folder itself. Undefined for a path that is not inside. */
export function pathInside(folder: string, path: string): string | undefined {
  const steps = relative(folder, path).split(sep);
  return steps[0] === ".." || isAbsolute(steps.join(sep)) ? undefined : steps.join("/");
}

/** The main root first. Of folders that lie in one another only the outer one is taken, so no file is in two roots. */
export function shadowRootsOf(
  main: ShadowCaptureRoot,
  attachedFolders: readonly string[],
  attachedFiles: readonly string[] = [],
): ShadowCaptureRoot[] {
  const folders = [...new Set(attachedFolders)].filter((folder) => folder !== main.rootPath);
  const beside = folders.filter((folder) => pathInside(main.rootPath, folder) === undefined);
  const nested = folders.length - beside.length;
  if (nested > 0) console.warn(`[Shadow Git] 忽略 ${nested} 个嵌套在主根内的附加目录`);
  const outermost = beside.filter((folder) => !beside.some((other) => pathInside(other, folder)));
  const idOf = (path: string) => `attached-${createHash("sha256").update(path).digest("hex").slice(0, 16)}`;
  const attachedAt = (rootPath: string) => ({ rootId: idOf(rootPath), rootPath, kind: "attached" as const });
  const covered = [main.rootPath, ...outermost];
  const alone = [...new Set(attachedFiles)].filter((file) => !covered.some((folder) => pathInside(folder, file)));
  return [
    main,
    ...outermost.map(attachedAt),
    // Last, since a folder of the others may lie in theirs.
    ...Array.from(Map.groupBy(alone, dirname), ([folder, files]) => ({
      ...attachedAt(folder),
      files: files.map((file) => basename(file)).sort(),
    })),
  ];
}

/** The shadow repository of one workspace. One call at a time: whoever uses it keeps the queue. */
import { randomUUID } from "node:crypto";
import { rmSync, statSync, type Stats } from "node:fs";
import { posix } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { realPathOf } from "../files";
import type { Git } from "../git";
import { attributeTurn } from "./attribution";
import { originsOf } from "./brought-in";
import { MOST_SAVED } from "./hands";
import type { LocatedFile, TurnEvidence } from "./writing-calls";
import { openAttributionLog } from "./attribution-log";
import { openCaptureJournal } from "./journal";
import { pathInside, shadowPathsOf } from "./layout";
import { readManifest, writeManifest } from "./manifest";
import { blobIdOf, openObjectStore } from "./object-store";
import type {
  CaptureReason,
  FolderChange,
  SeenChange,
  ShadowCaptureResult,
  ShadowCaptureRoot,
  TurnAttribution,
  TurnFileChange,
} from "./records";
import { createRestorer } from "./restore";
import { restoreFolders } from "./restore-folders";
import { readContent } from "./read-content";
import { watchRoot, type RootWatch } from "./root-watch";
import { createScout, type Scout } from "./scout";
import { changesOf } from "./session-changes";
import { writersSince, type CommittedFile } from "./writers";
import { isDueForThinning, THINNING, thinOut } from "./thinning";
import { DEFAULT_LIMITS, isRepositoryName, rootStatusOf, type ShadowWalkLimits } from "./walk";

export type ShadowGitRepository = Awaited<ReturnType<typeof openShadowRepository>>;

export interface ShadowRepositoryOptions {
  shadowDir: string;
  workspaceId: string;
  /** Absolute. Each counts in the roots that it lies inside. */
  excludedPaths?: readonly string[];
  limits?: Partial<ShadowWalkLimits>;
  /** "thread-program.ts", built, for a second thread. Without it, a look at a large root takes longer. */
  program?: string;
}

export type TurnHeading = Omit<TurnAttribution, "changes" | "unchangedEvidence">;

/** Without git it takes more room, and the first capture more time. */
export async function openShadowRepository(git: Git | undefined, options: ShadowRepositoryOptions) {
  const { shadowDir, workspaceId, excludedPaths = [], program } = options;
  const limits = { ...DEFAULT_LIMITS, ...options.limits };
  const paths = shadowPathsOf(shadowDir, workspaceId);
  const store = await openObjectStore(git, paths);
  const journal = openCaptureJournal(paths.journalPath, workspaceId);
  const manifest = readManifest(paths.manifestPath);
  const { allAttributions, allUntilNow, appendAttribution, attributionsUntilNow, keepRunningTurn, ...log } =
    openAttributionLog(paths);
  const watches = new Map<string, RootWatch>();
  const scouts = new Map<string, Scout>();
  let isManifestBehind = false;
  let hasFailed = false;
  /** When it has failed, the turn that began with it is in no record. */
  let isLastCaptureWhole = false;

  function watchesOf(roots: readonly ShadowCaptureRoot[]): RootWatch[] {
    if (roots.length === 0) throw new Error("没有可采集的根目录");
    // A root that is away would read as the deletion of all its files.
    const unusable = roots.flatMap(({ rootPath }) => {
      const status = rootStatusOf(rootPath);
      return status === "ok" ? [] : [`${rootPath}(${status})`];
    });
    if (unusable.length > 0) throw new Error(`根目录不可用，拒绝生成可能误导的快照：${unusable.join("、")}`);
    return roots.map((root) => {
      const { rootId, rootPath } = root;
      if (!isDeepStrictEqual(watches.get(rootId)?.root, root)) {
        const remembered = manifest.get(rootId)?.rootPath === rootPath ? manifest.get(rootId) : undefined;
        manifest.delete(rootId);
        // An attached folder may hold the main root, whose files are captured as its own.
        const inner = [
          ...excludedPaths,
          ...roots.filter(({ kind }) => kind !== "attached").map((main) => main.rootPath),
        ];
        if (program && !scouts.has(rootPath)) scouts.set(rootPath, createScout(program, rootPath));
        const scout = scouts.get(rootPath);
        watches.set(rootId, watchRoot(root, { git, store, limits, excludedPaths: inner, remembered, scout }));
      }
      return watches.get(rootId)!;
    });
  }

  /** After a failure the watches may name contents that git never got. */
  async function storing<Value>(work: () => Promise<Value>): Promise<Value> {
    try {
      return await work();
    } catch (error) {
      watches.clear();
      hasFailed = true;
      throw error;
    }
  }

  async function lookThrough(watched: readonly RootWatch[]) {
    const seen: Awaited<ReturnType<RootWatch["lookEverywhere"]>>[] = [];
    for (const watch of watched) seen.push(await watch.lookEverywhere());
    return { changes: seen.flatMap(({ changes }) => changes), folders: seen.flatMap(({ folders }) => folders) };
  }

  async function lookAt(watched: readonly RootWatch[], file: string, isUrgent = false) {
    const absolutePath = await realPathOf(file);
    for (const watch of watched) {
      const path = pathInside(watch.root.rootPath, absolutePath);
      if (!path || watch.root.files?.includes(path) === false) continue;
      const place = { rootId: watch.root.rootId, path, isCovered: watch.covers(path) };
      return { file: { absolutePath, place }, changes: place.isCovered ? await watch.lookAt(path, isUrgent) : [] };
    }
    return { file: { absolutePath }, changes: [] };
  }

  async function lookAhead(watched: readonly RootWatch[], path: string): Promise<SeenChange[]> {
    const isFolder = statSync(path, { throwIfNoEntry: false })?.isDirectory();
    if (!isFolder) return (await lookAt(watched, path, true)).changes;
    const absolutePath = await realPathOf(path);
    const inside = watched.map(({ root, lookThrough }) => {
      const folder = pathInside(root.rootPath, absolutePath);
      return folder === undefined ? [] : lookThrough(folder);
    });
    return (await Promise.all(inside)).flat();
  }

  /** The id of a file's content. Pages that show changes ask at every change, so large files are not read each time. */
  function contentAt(path: string, stats: Stats): string | undefined {
    for (const { root, contentOf } of watches.values()) {
      const inside = pathInside(root.rootPath, path);
      const known = inside && contentOf(inside, stats);
      if (known) return known;
    }
    const bytes = readContent(path, stats, limits)?.bytes;
    return bytes && blobIdOf(bytes);
  }

  return {
    ...log,
    ...createRestorer({ store, paths, workspaceId, limits, contentAt }),

    /** Never rejects. The files of `including` are in it also where a limit ends the walk before them. */
    async capture(
      wanted: CaptureReason,
      roots: readonly ShadowCaptureRoot[],
      including: readonly string[] = [],
    ): Promise<{ result: ShadowCaptureResult; changes: SeenChange[]; folders?: FolderChange[] }> {
      isLastCaptureWhole = false;
      const captureId = `${Date.now().toString(36)}-${randomUUID().slice(0, 8)}`;
      const isFirst = !journal.list().some(({ status }) => status === "completed");
      const reason = wanted === "turn-before" && isFirst ? "initial" : wanted;
      const failure = (error: string) => ({ result: { ok: false as const, captureId, error }, changes: [] });
      const notBegun = errorOf(() => journal.begin(captureId, reason));
      if (notBegun) return failure(`写入采集 journal 失败：${notBegun}`);
      try {
        if (hasFailed && (await store.check())) for (const known of [manifest, watches]) known.clear();
        hasFailed = false;
        const watched = watchesOf(roots);
        return await storing(async () => {
          const { changes, folders } = await lookThrough(watched);
          for (const file of including) changes.push(...(await lookAt(watched, file)).changes);
          const deltas = watched.map((watch) => watch.takeDelta());
          isManifestBehind ||= deltas.some(({ files }) => files.size > 0);
          const { trees, ...commit } = await store.commit(`riziro-shadow: ${reason} ${captureId}`, deltas);
          const taken = { ...commit, roots: watched.map((watch, index) => watch.committedAs(trees[index]!)) };
          const end = { status: "completed", completedAt: Date.now(), ...taken } as const;
          const notEnded = errorOf(() => journal.end(captureId, end));
          isLastCaptureWhole = true;
          const remark = notEnded && { error: `采集已完成但 journal 写入失败：${notEnded}` };
          return { result: { ok: true, captureId, ...taken, ...remark }, changes, folders };
        });
      } catch (thrown) {
        const error = (thrown as Error).message;
        errorOf(() => journal.end(captureId, { status: "failed", completedAt: Date.now(), error }));
        return failure(error);
      }
    },

    /**
     * Between two captures: stores what has changed, in the one file or everywhere, and makes no commit. A look at one
     * file can be had at any time, also while the first capture of a large project goes on.
     */
    async look(
      roots: readonly ShadowCaptureRoot[],
      file?: string,
    ): Promise<{ changes: SeenChange[]; folders?: FolderChange[]; file?: LocatedFile }> {
      const watched = watchesOf(roots);
      return storing(async () => {
        if (file !== undefined) return lookAt(watched, file, true);
        const seen = await lookThrough(watched);
        await store.flush();
        return seen;
      });
    },

    /** Stores first what is at these paths, while a capture that takes long goes on. */
    async lookFirst(roots: readonly ShadowCaptureRoot[], paths: readonly string[]): Promise<{ changes: SeenChange[] }> {
      const watched = watchesOf(roots);
      return storing(async () => {
        const changes: SeenChange[] = [];
        for (const path of paths) changes.push(...(await lookAhead(watched, path)));
        await store.flush();
        return { changes };
      });
    },

    /** Some of these texts have just changed. Of a few, their versions are kept: a person may have saved them. */
    async glance(roots: readonly ShadowCaptureRoot[], paths: readonly string[]): Promise<void> {
      const watched = watchesOf(roots);
      await storing(async () => {
        const places = paths.flatMap((file) => {
          const watch = watched.find(({ root }) => pathInside(root.rootPath, file));
          const path = watch && pathInside(watch.root.rootPath, file);
          return path && watch.covers(path) ? { watch, path } : [];
        });
        const versions = (await Promise.all(places.map(({ watch, path }) => watch.glance(path)))).filter(Boolean);
        if (versions.length <= MOST_SAVED) for (const remember of versions) remember!();
      });
    },

    /** Looks at these files too. Whether they could all be written again as they are. */
    async hold(
      roots: readonly ShadowCaptureRoot[],
      paths: readonly string[],
    ): Promise<{ changes: SeenChange[]; areHeld: boolean }> {
      const watched = watchesOf(roots);
      return storing(async () => {
        const changes: SeenChange[] = [];
        let areHeld = isLastCaptureWhole;
        for (const path of paths) {
          const seen = await lookAt(watched, path, true);
          const { place } = seen.file;
          changes.push(...seen.changes);
          areHeld &&= place?.isCovered === true && watches.get(place.rootId)!.holds(place.path);
        }
        return { changes, areHeld };
      });
    },

    restoreFolders,
    originsOf: (changes: readonly SeenChange[], places: readonly string[], begunAt: number) =>
      originsOf(changes, places, { begunAt, limits }),
    recordTurn: (heading: TurnHeading, evidence: TurnEvidence) =>
      appendAttribution({ ...heading, ...attributeTurn(evidence) }),
    /** After one of its calls. Answers with the files that this call has changed, or may have. */
    recordRunningTurn(heading: TurnHeading, evidence: TurnEvidence, seq: number): string[] {
      const found = attributeTurn(evidence);
      keepRunningTurn({ ...heading, ...found, note: "本轮被中断" });
      const own = found.changes
        .filter(({ evidenceSeq, doubtfulSeq }) => evidenceSeq.includes(seq) || doubtfulSeq?.includes(seq))
        .filter(({ path }) => !isRepositoryName(posix.basename(path)));
      // A file that was moved is told of once, where it lies now.
      const arrived = new Set(
        own.flatMap(({ status, steps = [] }) => (status === "added" ? steps.at(-1)?.after?.sha : [])),
      );
      const hasMoved = ({ status, steps = [] }: TurnFileChange) =>
        status === "deleted" && arrived.has(steps[0]?.before?.sha);
      return own.filter((change) => !hasMoved(change)).map(({ absolutePath }) => absolutePath.toWellFormed());
    },

    /** Undefined when it is no longer kept. */
    async readKept(sha: string): Promise<Uint8Array | undefined> {
      if (!(await store.sizesOf([sha])).has(sha)) return undefined;
      const scratch = store.openScratch();
      try {
        await scratch.extract([sha]);
        return scratch.read(sha);
      } finally {
        scratch.end();
      }
    },

    /** What the session's agent has made of files, until now. */
    changesOf: (sessionId: string) => changesOf(attributionsUntilNow(sessionId), contentAt),
    writersSince: (committed: CommittedFile, path: string) => writersSince(committed, path, allUntilNow()),

    /** The captures that a host did not live to end, since the last one that did. */
    unfinishedCaptures: () =>
      journal.list().slice(journal.list().findLastIndex(({ status }) => status !== "pending") + 1),

    /** Only while no turn runs: the versions between its calls are in no record yet. */
    async thinOutIfDue(thinning = THINNING): Promise<void> {
      if (!(await isDueForThinning(store, paths, thinning))) return;
      // Manifest and watches may name contents and trees that are about to go.
      rmSync(paths.manifestPath, { force: true });
      for (const known of [manifest, watches]) known.clear();
      await thinOut(store, paths, allAttributions(), thinning);
    },

    /** Megabytes for a large project, so it is left for a quiet moment. */
    saveManifest(): void {
      const roots = [...watches].map(([rootId, watch]) => [rootId, watch.toRemember()!] as const);
      if (!isManifestBehind || roots.length === 0 || roots.some(([, root]) => !root)) return;
      writeManifest(paths.manifestPath, roots);
      isManifestBehind = false;
    },
  };
}

function errorOf(step: () => void): string | undefined {
  try {
    step();
    return undefined;
  } catch (error) {
    return (error as Error).message;
  }
}

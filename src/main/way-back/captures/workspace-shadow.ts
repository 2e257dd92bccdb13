/** The one queue of a workspace, the thread of its repository, and the turns that want to know what changes there. */
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { removePatiently } from "@riziro/desktop/files";
import { realpath } from "@riziro/storage/files";
import { settleInterruptedRestore, shadowPathsOf, shadowRootsOf, startShadowThread } from "@riziro/storage/shadow-git";
import type {
  CaptureReason,
  FolderChange,
  RestoreOrder,
  SeenChange,
  ShadowCaptureResult,
  ShadowCaptureRoot,
  ShadowRestoreEntry,
  ShadowThread,
} from "@riziro/storage/shadow-git";
import type { Sighting, WritingCall } from "@riziro/storage/shadow-git";
import type { AgentWorkspace } from "@riziro/shared/messages";
import { createKeyedQueue, createSingleFlight } from "@riziro/storage/work";
import type { AttachedPaths } from "../../workplace/files";
import type { Neighbours } from "./neighbours";
import { createOnlooker } from "./onlooker";
import type { CapturesPorts } from "./ports";

export type WorkspaceShadow = ReturnType<typeof createWorkspaceShadow>;
export type Shadow = ReturnType<typeof shadowOver>;

/** A running turn, which hears of every change: a look tells each change only once, whichever turn has asked for it. */
export interface Witness {
  /** The calls that are under way, or were at this time. */
  callsSince(time: number): WritingCall[];
  see(sighting: Sighting): void;
  /** These files have changed while no call ran. */
  noteInHand(paths: readonly string[]): Promise<void>;
  readonly roots: readonly ShadowCaptureRoot[];
  /** Changes may have gone by unseen. */
  miss(why: string): void;
}

const realPathOf = (path: string) => realpath(path).catch(() => path);

const SAVE_AFTER_MS = 5000;
const REST_AFTER_MS = 5 * 60_000;

export function createWorkspaceShadow(ports: CapturesPorts, workspaceId: string, neighbours: Neighbours) {
  const { shadowGitDir: shadowDir, configDir } = ports.layout;
  const queue = createKeyedQueue();
  const namedFiles = createKeyedQueue();
  const opening = createSingleFlight<ShadowThread>();
  const witnesses = new Set<Witness>();
  let thread: ShadowThread | undefined;
  /** The thread, once what an earlier host has left is settled. */
  let recovered: ShadowThread | undefined;
  let timers: NodeJS.Timeout[] = [];
  let hasRecovered = false;
  let isClosed = false;
  const last: LastLooks = { at: Date.now() };
  const tellNeighbours = (roots: readonly ShadowCaptureRoot[], call: WritingCall) =>
    neighbours.tell(workspaceId, roots, call);
  const shadowOf = (thread: ShadowThread) =>
    shadowOver(thread, witnesses, last, {
      settleRestore: () => settleInterruptedRestore(shadowPathsOf(shadowDir, workspaceId)),
      tellNeighbours,
      callsOfNeighbours: (roots) => neighbours.callsSince(last.at, workspaceId, roots),
    });

  const open = async () => (recovered && !recovered.hasEnded ? recovered : opening.run(workspaceId, start));

  async function start(): Promise<ShadowThread> {
    const git = await ports.git();
    const workspace = ports.sessions.getWorkspace(workspaceId);
    if (!workspace || isClosed) throw new Error("工作区不存在");
    // A project may be the home folder, and a managed workspace has the copies of Skills that turns work with beside its
    // files. These may not be there yet.
    const runtimeDir = await realPathOf(ports.storageOf(workspace).runtimeDir);
    const excludedPaths = [await realPathOf(configDir), join(runtimeDir, "runtime-skills")];
    try {
      thread = await startShadowThread(ports.threadProgram, {
        gitPath: git?.path,
        shadowDir,
        workspaceId,
        excludedPaths,
      });
    } catch (cause) {
      console.warn("[Shadow Git] 工作区底座初始化失败:", cause);
      throw new Error("工作区底座不可用", { cause });
    }
    if (!hasRecovered) {
      hasRecovered = true;
      await recover(thread).catch((error: unknown) => console.warn("[Shadow Git] 检查未完成的工作失败:", error));
    }
    return (recovered = thread);
  }

  async function recover(opened: ShadowThread): Promise<void> {
    await opened.call("settleInterruptedRestore");
    for (const { captureId, reason } of await opened.call("unfinishedCaptures")) {
      console.warn(`[Shadow Git] 检测到未完成采集：${captureId}（${reason}）`);
    }
    for (const { sessionId, turnId } of await opened.call("adoptCutTurns")) {
      console.warn(`[Shadow Git] 已补记被中断的轮次：${sessionId}/${turnId}`);
    }
  }

  /** What a workspace holds in memory is let go when nobody works in it. */
  const tidyUp = (endsThread: boolean) =>
    queue.run(workspaceId, async () => {
      if (witnesses.size > 0 || !thread || thread.hasEnded) return;
      await thread
        .call("saveManifest")
        .catch((error: unknown) => console.warn("[Shadow Git] 保存增量清单失败:", error));
      if (!endsThread) return;
      await thread.end();
      // Meanwhile a Core may have the data, and be cut off in the middle of something.
      hasRecovered = false;
    });

  /** Thinning out can take a while, so it is left for when nobody waits. */
  const thinOut = () =>
    queue.run(workspaceId, async () => {
      if (witnesses.size > 0 || !thread || thread.hasEnded) return;
      await thread.call("thinOutIfDue").catch((error: unknown) => console.warn("[Shadow Git] 清理旧快照失败:", error));
    });
  const retire = () => thinOut().then(() => tidyUp(true));

  function planTidying(): void {
    timers.forEach(clearTimeout);
    const after = (ms: number, work: () => Promise<void>) => setTimeout(() => void work(), ms).unref();
    timers = isClosed ? [] : [after(SAVE_AFTER_MS, () => tidyUp(false)), after(REST_AFTER_MS, retire)];
  }

  async function close(): Promise<void> {
    isClosed = true;
    planTidying();
    await thread?.end();
  }

  const hear = createOnlooker(witnesses, async (paths) => {
    const roots = new Map([...witnesses].flatMap((witness) => witness.roots).map((root) => [root.rootId, root]));
    if (roots.size > 0) await runAtOnce((shadow) => shadow.call("glance", [...roots.values()], paths));
  });

  /** Past that queue, for looks at files that are named: a call that writes one does not wait for a capture. */
  function runAtOnce<Value>(task: (shadow: Shadow) => Promise<Value>): Promise<Value> {
    return namedFiles.run(workspaceId, async () => task(shadowOf(await open()))).finally(planTidying);
  }

  return {
    hear,
    /** In the order of the calls. Rejects when there is no repository to be had. */
    run<Value>(task: (shadow: Shadow) => Promise<Value>): Promise<Value> {
      return queue.run(workspaceId, async () => task(shadowOf(await open()))).finally(planTidying);
    },
    runAtOnce,
    witnesses,
    tellNeighbours,
    rest: () => tidyUp(true),
    retire,
    close,
    /** The old versions of its files go, and what was recorded of them stays. False while a turn runs. */
    letGo: () =>
      queue.run(workspaceId, async () => {
        if (witnesses.size > 0) return false;
        await thread?.end();
        const { repoDir, manifestPath, thinnedPath } = shadowPathsOf(shadowDir, workspaceId);
        for (const path of [manifestPath, thinnedPath, repoDir]) {
          await removePatiently(path);
        }
        return true;
      }),
    remove: () =>
      queue.run(workspaceId, async () => {
        await close();
        await removePatiently(shadowPathsOf(shadowDir, workspaceId).baseDir);
      }),
  };
}

interface LastLooks {
  /** When the last one that has seen everything began. */
  at: number;
  capture?: LastCapture;
}

interface ShadowSurroundings {
  /** How a restore that its thread did not survive has left the files. Undefined when it had not begun. */
  settleRestore(): Promise<ShadowRestoreEntry[] | undefined>;
  tellNeighbours(roots: readonly ShadowCaptureRoot[], call: WritingCall): void;
  callsOfNeighbours(roots: readonly ShadowCaptureRoot[]): WritingCall[];
}

interface LastCapture {
  begunAt: number;
  roots: string;
  result: ShadowCaptureResult;
}

function shadowOver(
  thread: ShadowThread,
  witnesses: ReadonlySet<Witness>,
  last: LastLooks,
  { settleRestore, tellNeighbours, callsOfNeighbours }: ShadowSurroundings,
) {
  const missed = (why: string) => witnesses.forEach((witness) => witness.miss(why));

  async function telling<Seen extends { changes: SeenChange[]; folders?: FolderChange[] }>(
    roots: readonly ShadowCaptureRoot[],
    looking: Promise<Seen>,
    { byRewind = [], isWhole = false }: { byRewind?: readonly string[]; isWhole?: boolean } = {},
  ) {
    // A call may have ended while a look that takes long goes on, and what it has made is told only now.
    const begunAt = performance.now();
    const at = Date.now();
    const seen = await looking.catch((error: Error) => {
      missed(error.message);
      throw error;
    });
    // What a rewind has just written is of no turn that goes on.
    const written = new Set(byRewind);
    const isNews = ({ rootId, path }: SeenChange) =>
      !roots.some((root) => root.rootId === rootId && written.has(join(root.rootPath, path)));
    const changes = written.size > 0 ? seen.changes.filter(isNews) : seen.changes;
    const { folders = [] } = seen;
    const isNothing = changes.length + folders.length === 0;
    const foreign = isNothing ? [] : callsOfNeighbours(roots);
    for (const witness of isNothing ? [] : witnesses) {
      const others = [...witnesses].flatMap((other) => (other === witness ? [] : other.callsSince(begunAt)));
      const elsewhere = [...others, ...foreign];
      witness.see({ changes, folders, during: witness.callsSince(begunAt), elsewhere });
    }
    if (isWhole) last.at = at;
    return seen;
  }

  async function capture(
    reason: CaptureReason,
    roots: readonly ShadowCaptureRoot[],
    { including = [], byRewind }: { including?: readonly string[]; byRewind?: readonly string[] } = {},
  ) {
    // A rewind's captures serve nobody else: what it writes between them is in no turn.
    delete last.capture;
    const { result } = await telling(roots, thread.call("capture", reason, roots, including), {
      ...(byRewind && { byRewind }),
      isWhole: true,
    });
    if (!result.ok) missed(result.error);
    return result;
  }

  return {
    call: thread.call,
    tellNeighbours,
    look: (roots: readonly ShadowCaptureRoot[], file?: string) =>
      telling(roots, thread.call("look", roots, file), { isWhole: file === undefined }),
    lookFirst: (roots: readonly ShadowCaptureRoot[], paths: readonly string[]) =>
      telling(roots, thread.call("lookFirst", roots, paths)),
    hold: (roots: readonly ShadowCaptureRoot[], paths: readonly string[]) =>
      telling(roots, thread.call("hold", roots, paths)),
    capture,
    /** When it rejects, no file has been touched. */
    async restore(order: RestoreOrder, protectionCommitId: string) {
      try {
        return await thread.call("restore", order, protectionCommitId);
      } catch (error) {
        const left = thread.hasEnded ? await settleRestore() : undefined;
        if (!left) throw error;
        return left;
      }
    },
    /** Many turns begin and end together: one that began after it was asked for serves them all. */
    async captureSince(askedAt: number, reason: CaptureReason, roots: readonly ShadowCaptureRoot[]) {
      const { capture: known } = last;
      const rootsText = JSON.stringify(roots);
      if (known?.result.ok && known.begunAt >= askedAt && known.roots === rootsText) return known.result;
      const begunAt = performance.now();
      const result = await capture(reason, roots);
      last.capture = { begunAt, roots: rootsText, result };
      return result;
    },
  };
}

/** An attached folder that is away is left out: it must not cost the workspace its way back. */
export async function resolveWorkspaceShadowRoots(
  ports: CapturesPorts,
  workspace: AgentWorkspace,
  { directories, files }: AttachedPaths = { directories: [], files: [] },
): Promise<ShadowCaptureRoot[]> {
  const { mode: kind, rootPath } = ports.storageOf(workspace);
  const [main = rootPath, ...attached] = await Promise.all([rootPath, ...directories].map(realFolderOf));
  const attachedFiles = await Promise.all(files.map((file) => realpath(file).catch(() => [])));
  return shadowRootsOf(
    { rootId: workspace.id, rootPath: main, kind },
    attached.filter((path) => path !== undefined),
    attachedFiles.flat(),
  );
}

async function realFolderOf(path: string): Promise<string | undefined> {
  const isFolder = await stat(path).then(
    (stats) => stats.isDirectory(),
    () => false,
  );
  return isFolder ? realpath(path).catch(() => undefined) : undefined;
}

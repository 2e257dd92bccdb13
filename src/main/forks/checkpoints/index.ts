/**
 * Pi keeps no history of the files that it changes, so each of its turns begins with a checkpoint of the session's own
 * folder. A project gets none. Only a call that may write waits for it, so it may outlast its turn: all that is done with
 * one session's checkpoints takes turns.
 */
import { readFile, realpath, rm } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile } from "@riziro/session-store/files";
import type { Git } from "@riziro/session-store/git";
import { createKeyedQueue } from "@riziro/session-store/work";
import type { FileRewindResult } from "@riziro/shared/messages";
import { assertSafePathSegment } from "@riziro/shared/paths";
import { z } from "zod";
import type { TurnCompanion } from "../../runs";
import type { SessionFolders } from "../../sessions";
import { isCheckpointName } from "./manifest";
import { restoreCheckpoint } from "./restore";
import { pruneCheckpoints } from "./retention";
import { takeCheckpoint } from "./take";
import { DEFAULT_LIMITS } from "./walk";

export type Checkpoints = ReturnType<typeof createCheckpoints>;

const TURNS_NAME = "turns.json";
/** Oldest first: the uuid of a turn's prompt, and the checkpoint that was taken before it. */
const storedTurns = z.array(z.tuple([z.string(), z.string().refine(isCheckpointName)]));
type Turns = z.infer<typeof storedTurns>;

const WORDS = {
  rewind: { deed: "回退对话", cancelled: "对话回退", without: "该 Pi turn 没有文件检查点（旧会话或检查点创建失败）" },
  clear: {
    deed: "清空对话",
    cancelled: "清空对话",
    without: "首轮没有文件检查点（旧会话或检查点创建失败），工作区文件未被改动",
  },
};

const isProject = ({ workspaceStorage }: SessionFolders) => workspaceStorage.mode === "project";
/** A child works in its parent's, which must not go back with it. */
const hasOwnFolder = ({ cwd, storageDir }: SessionFolders) => cwd === storageDir;

export function createCheckpoints(ports: { rootDir: string; git(): Promise<Git | undefined> }) {
  const queue = createKeyedQueue();
  const looks = new Map<string, string>();
  const folderOf = (sessionId: string) => join(ports.rootDir, assertSafePathSegment(sessionId, "sessionId"));

  async function readTurns(sessionId: string): Promise<Turns> {
    try {
      return storedTurns.parse(JSON.parse(await readFile(join(folderOf(sessionId), TURNS_NAME), "utf8")));
    } catch {
      return [];
    }
  }

  const writeTurns = (sessionId: string, turns: Turns) =>
    atomicWriteFile(join(folderOf(sessionId), TURNS_NAME), JSON.stringify(turns));

  /** A turn whose checkpoint has to go for the caps loses its line. */
  async function bind(sessionId: string, turns: Turns): Promise<void> {
    const wanted = { boundOldestFirst: turns.map(([, name]) => name), reserved: TURNS_NAME };
    const kept = await pruneCheckpoints(await ports.git(), folderOf(sessionId), wanted);
    await writeTurns(
      sessionId,
      turns.filter(([, name]) => kept.has(name)),
    );
  }

  async function take(sessionId: string, turnId: string, cwd: string, overtaken: AbortSignal): Promise<void> {
    const turns = await readTurns(sessionId);
    const order = { git: await ports.git(), sessionDir: folderOf(sessionId), cwd: await realpath(cwd) };
    const newest = turns.at(-1)?.[1];
    const name = await takeCheckpoint({ ...order, limits: DEFAULT_LIMITS, newest, looks });
    // It may hold some of the turn's own work.
    overtaken.throwIfAborted();
    await (name === newest ? writeTurns : bind)(sessionId, [...turns, [turnId, name]]);
  }

  const companion: TurnCompanion = {
    name: "Pi 文件检查点",
    join({ runtime, session: { id }, request, folders }) {
      if (runtime !== "pi" || !hasOwnFolder(folders)) return undefined;
      const waiting = new AbortController();
      const taken = queue
        .run(id, () => take(id, request.uuid, folders.cwd, waiting.signal))
        .catch((error: unknown) =>
          console.warn(`[Agent 服务] Pi 文件检查点创建失败，本轮继续但不可文件回退 (${id}):`, error),
        );
      return {
        beforeTool: () => waiting.signal.aborted || taken,
        overtaken: () => waiting.abort(),
      };
    },
  };

  /** Puts the folder back as it was before this turn. Rejects when the conversation must stay as it is too. */
  async function takeBack(
    sessionId: string,
    folders: SessionFolders,
    turnId: string | undefined,
    occasion: keyof typeof WORDS,
  ): Promise<FileRewindResult> {
    const { deed, cancelled, without } = WORDS[occasion];
    if (isProject(folders)) return { canRewind: false, error: `项目模式下文件回退由 git 负责，本次仅${deed}` };
    if (!turnId) return { canRewind: true, filesChanged: [] };
    const [, name] = (await readTurns(sessionId)).find(([id]) => id === turnId) ?? [];
    if (!name) return { canRewind: false, error: without };
    const restored = await restoreCheckpoint(await ports.git(), join(folderOf(sessionId), name), folders.cwd).catch(
      (error: Error) => error,
    );
    if (restored instanceof Error) {
      console.warn(`[Agent 会话] Pi 文件恢复不可用，将只${deed}: ${restored.message}`);
      return { canRewind: false, error: restored.message };
    }
    const { changed, skipped, incomplete, failed } = restored;
    const reasons = skipped.map(({ path, reason }) => `${path}: ${reason}`).join("；");
    if (failed) throw new Error(`文件恢复不可用，已取消${cancelled}: ${reasons}`);
    if (reasons) console.warn(`[Pi 检查点] 恢复时跳过: ${reasons}`);
    const skippedFiles = skipped.map(({ path }) => path);
    return {
      canRewind: true,
      filesChanged: changed,
      ...(incomplete && { incomplete }),
      ...(reasons && { skippedFiles }),
    };
  }

  /** After a rewind: the checkpoints of all other turns go. */
  async function keepOnly(sessionId: string, turnIds: ReadonlySet<string | undefined>): Promise<void> {
    const turns = await readTurns(sessionId);
    if (turns.length === 0) return;
    await bind(
      sessionId,
      turns.filter(([id]) => turnIds.has(id)),
    ).catch((error: unknown) => console.warn("[Agent 会话] 回收 Pi 文件检查点失败:", error));
  }

  return {
    companion,
    takeBack: (...order: Parameters<typeof takeBack>) => queue.run(order[0], () => takeBack(...order)),
    keepOnly: (...order: Parameters<typeof keepOnly>) => queue.run(order[0], () => keepOnly(...order)),
    remove: (sessionId: string) =>
      queue.run(sessionId, () => rm(folderOf(sessionId), { recursive: true, force: true, maxRetries: 3 })),
    settled: queue.settled,
  };
}

/**
 * Pi keeps no history of the files that it changes, so each of its turns begins with a checkpoint of the session's own
 * folder. A project gets none. Whoever calls holds the session, so nothing here overlaps.
 */
import { readFile, realpath } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile } from "@riziro/session-store/files";
import type { Git } from "@riziro/session-store/git";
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

export function createCheckpoints(ports: { rootDir: string; git(): Promise<Git | undefined> }) {
  const folderOf = (sessionId: string) => join(ports.rootDir, assertSafePathSegment(sessionId, "sessionId"));

  async function readTurns(sessionId: string): Promise<Turns> {
    try {
      return storedTurns.parse(JSON.parse(await readFile(join(folderOf(sessionId), TURNS_NAME), "utf8")));
    } catch {
      return [];
    }
  }

  /** A turn whose checkpoint has to go for the caps loses its line. */
  async function bind(sessionId: string, turns: Turns): Promise<void> {
    const sessionDir = folderOf(sessionId);
    const wanted = { boundOldestFirst: turns.map(([, name]) => name), reserved: TURNS_NAME };
    const kept = await pruneCheckpoints(await ports.git(), sessionDir, wanted);
    await atomicWriteFile(join(sessionDir, TURNS_NAME), JSON.stringify(turns.filter(([, name]) => kept.has(name))));
  }

  async function take(sessionId: string, turnId: string, cwd: string): Promise<void> {
    const turns = await readTurns(sessionId);
    const order = { git: await ports.git(), sessionDir: folderOf(sessionId), cwd: await realpath(cwd) };
    const name = await takeCheckpoint({ ...order, limits: DEFAULT_LIMITS, newest: turns.at(-1)?.[1] });
    await bind(sessionId, [...turns, [turnId, name]]);
  }

  const companion: TurnCompanion = {
    name: "Pi 文件检查点",
    join({ runtime, session: { id }, request, folders }) {
      if (runtime !== "pi" || isProject(folders)) return undefined;
      const taken = take(id, request.uuid, folders.cwd).catch((error: unknown) =>
        console.warn(`[Agent 服务] Pi 文件检查点创建失败，本轮继续但不可文件回退 (${id}):`, error),
      );
      // The model need not wait for it; only its first tool does.
      return { beforeTool: () => taken, end: () => taken };
    },
  };

  return {
    companion,
    folderOf,

    /** Puts the folder back as it was before this turn. Rejects when the conversation must stay as it is too. */
    async takeBack(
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
    },

    /** After a rewind: the checkpoints of all other turns go. */
    async keepOnly(sessionId: string, turnIds: ReadonlySet<string | undefined>): Promise<void> {
      const turns = await readTurns(sessionId);
      if (turns.length === 0) return;
      await bind(
        sessionId,
        turns.filter(([id]) => turnIds.has(id)),
      ).catch((error: unknown) => console.warn("[Agent 会话] 回收 Pi 文件检查点失败:", error));
    },
  };
}

/**
 * Whose change a change is. The host looks before and after each call that may write: what has changed in between is the
 * agent's, unless something speaks for another hand, and the rest is the person's. What changes on its own while a command
 * runs is kept as it was at that moment (`onlooker.ts`), and a command that has written nothing then has not made it.
 *
 * Each workspace has one shadow repository, with a queue and a thread. It gets contents and never the person's paths,
 * mends itself, and is thinned when idle. The model never waits for it. A call that names its file waits only until that
 * is saved, and a command for the whole.
 */
import { existsSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";
import { shadowPathsOf } from "@riziro/storage/shadow-git";
import type { AgentWorkspace } from "@riziro/shared/messages";
import type { TurnCompanion } from "../../agents/runs";
import { createHistories } from "./histories";
import type { Captures, TurnRestoreRequest, TurnRestoreResult } from "./interface";
import { createNeighbours } from "./neighbours";
import type { CapturesPorts } from "./ports";
import { accompanyTurn, type RunningCommand } from "./turn-capture";
import { rewindWorkspaceTurns } from "./turn-restore";
import { createWorkspaceShadow, resolveWorkspaceShadowRoots, type WorkspaceShadow } from "./workspace-shadow";

export type * from "./interface";

const LONGEST_WAIT_MS = 10_000;

export function createCaptures(ports: CapturesPorts) {
  const { sessions, layout } = ports;
  const shadows = new Map<string, WorkspaceShadow>();
  const neighbours = createNeighbours();
  let isClosed = false;

  function shadowOf(workspaceId: string): WorkspaceShadow {
    if (isClosed) throw new Error("应用正在退出");
    if (!shadows.has(workspaceId)) shadows.set(workspaceId, createWorkspaceShadow(ports, workspaceId, neighbours));
    return shadows.get(workspaceId)!;
  }
  const workspaceOf = (sessionId: string) => sessions.foldersOf(sessionId).workspace;

  async function rewind(request: TurnRestoreRequest, dryRun: boolean): Promise<TurnRestoreResult> {
    try {
      const workspace = workspaceOf(request.sessionId);
      return await shadowOf(workspace.id).run(async (shadow) => {
        const [mainRoot] = await resolveWorkspaceShadowRoots(ports, workspace);
        return rewindWorkspaceTurns(shadow, request, { dryRun, mainRoot: mainRoot! });
      });
    } catch (error) {
      return { ok: false, error: (error as Error).message };
    }
  }

  async function recordFork({ upToMessageUuid, ...fork }: Parameters<Captures["recordFork"]>[0]): Promise<void> {
    const at = Date.now();
    const workspace = workspaceOf(fork.sourceSessionId);
    const attached = ports.attachedTo(fork.sourceSessionId);
    await shadowOf(workspace.id).run(async (shadow) => {
      const capture = await shadow.capture(
        "fork-before",
        await resolveWorkspaceShadowRoots(ports, workspace, attached),
      );
      if (!capture.ok) console.warn("[Shadow Git] 分叉边界采集失败，仅记录关系:", capture.error);
      await shadow.call("appendFork", {
        schemaVersion: 1,
        workspaceId: workspace.id,
        ...fork,
        at,
        ...(capture.ok && { commitId: capture.commitId }),
        ...(upToMessageUuid && { upToMessageUuid }),
      });
    });
  }

  async function reconcileOne(workspace: AgentWorkspace): Promise<boolean> {
    try {
      const shadow = shadowOf(workspace.id);
      const roots = await resolveWorkspaceShadowRoots(ports, workspace);
      const { ok } = await shadow.run(({ capture }) => capture("startup-reconcile", roots));
      await shadow.retire();
      return ok;
    } catch (error) {
      if (!isClosed) console.warn(`[Shadow Git] 启动对账失败（${workspace.slug}）:`, error);
      return false;
    }
  }

  const captures: Captures = {
    previewTurns: (request) => rewind(request, true),
    restoreTurns: (request) => rewind(request, false),
    async canBringBack(sessionId, files) {
      if (files.length === 0) return true;
      const held = async () => {
        const workspace = workspaceOf(sessionId);
        const roots = await resolveWorkspaceShadowRoots(ports, workspace, ports.attachedTo(sessionId));
        return (await shadowOf(workspace.id).run((shadow) => shadow.hold(roots, files))).areHeld;
      };
      // The first capture of a large project can take minutes.
      const answer = Promise.race([held(), wait(LONGEST_WAIT_MS, false, { ref: false })]);
      return answer.catch(() => false);
    },
    attributionsOf: (sessionId) =>
      shadowOf(workspaceOf(sessionId).id).run(({ call }) => call("attributionsOf", sessionId)),
    readKept: (sessionId, sha) => shadowOf(workspaceOf(sessionId).id).run(({ call }) => call("readKept", sha)),
    changesOf: async (sessionId) => shadowOf(workspaceOf(sessionId).id).run(({ call }) => call("changesOf", sessionId)),
    async writersOf(sessionId, path) {
      const committed = await ports.committedFile(path);
      return shadowOf(workspaceOf(sessionId).id).run(({ call }) => call("writersSince", committed, path));
    },
    recordFork: (fork) =>
      void recordFork(fork).catch((error: unknown) => console.warn("[Shadow Git] 记录分叉关系失败:", error)),
    async removeWorkspace(workspaceId) {
      await shadowOf(workspaceId).remove();
      shadows.delete(workspaceId);
    },
  };

  /** By session. */
  const leftRunning = new Map<string, Set<RunningCommand>>();
  const companion: TurnCompanion = {
    name: "文件变化采集",
    begin(turn) {
      const { id } = turn.session;
      const running = leftRunning.get(id) ?? new Set();
      leftRunning.set(id, running);
      return accompanyTurn(ports, shadowOf(turn.folders.workspace.id), turn, running);
    },
  };

  return {
    ...captures,
    ...createHistories(layout.shadowGitDir, (workspaceId) => shadowOf(workspaceId).letGo()),
    companion,

    /** What the person does in Riziro itself while an agent's command runs is not taken for the command's. */
    notePersonsWork: neighbours.tellOfPerson,

    /** Of a file, by its real path: while an agent works there, somebody else may have written it. */
    noteChange: (path: string) => shadows.forEach((shadow) => shadow.hear(path)),

    /** Takes in what has changed while the host was away, so that the next turn finds little to do. */
    async reconcile(): Promise<void> {
      if (isClosed) return;
      const startedAt = performance.now();
      const hasRepository = ({ id }: AgentWorkspace) => existsSync(shadowPathsOf(layout.shadowGitDir, id).repoDir);
      const workspaces = sessions
        .listWorkspaces()
        .filter((workspace) => !workspace.archived && hasRepository(workspace));
      if (workspaces.length === 0) return;
      let captured = 0;
      for (const workspace of workspaces) if (await reconcileOne(workspace)) captured++;
      const counts = `${captured}/${workspaces.length} 成功，${workspaces.length - captured} 失败`;
      console.info(`[Shadow Git] 启动对账完成: ${counts}，${Math.round(performance.now() - startedAt)}ms`);
    },

    /** A turn that the quit has stopped still gets its record. */
    flush: () => Promise.all([...shadows.values()].map((shadow) => shadow.rest())),
    async close(): Promise<void> {
      isClosed = true;
      await Promise.all([...shadows.values()].map((shadow) => shadow.close()));
    },
  };
}

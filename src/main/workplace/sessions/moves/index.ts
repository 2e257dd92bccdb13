/** Sessions change their workspace or their layout. What is under way is noted first, so a crash only postpones it. */
import { basename, join } from "node:path";
import { createJsonDocument, diskReason } from "@riziro/storage/files";
import type { SessionIndexStore } from "@riziro/storage/sessions";
import type { KeyedQueue } from "@riziro/storage/work";
import { WorkspaceRootMissingError } from "@riziro/storage/workspaces";
import { isRecord } from "@riziro/shared";
import { deletionOrder } from "@riziro/shared/sessions";
import type { Announcements } from "../announcements";
import type { SessionPlace, StoredAgentSession } from "../interface";
import type { WithSessionLock } from "../../session-locks";
import { projectPath } from "../log-files";
import type { SessionsPorts } from "../ports";
import { withoutRuntime } from "../record-rules";
import type { Records } from "../records";
import type { Workspaces } from "../workspaces";
import { stepsOf, type Transfer, type TransferParts } from "./transfer";

export type Moves = ReturnType<typeof createMoves>;

interface MoveParts extends TransferParts {
  index: SessionIndexStore;
  records: Records;
  workspaces: Workspaces;
  announce: Announcements;
  /** Moves and deletions take turns in it: both decide about long texts that sessions share. */
  shifts: KeyedQueue;
  withSessionLock: WithSessionLock;
  /** Background tasks or services. */
  keepsProcesses(id: string): boolean;
}

const BUSY = "会话树中有会话正在运行或分叉，请停止后再迁移";

export function createMoves({ layout, presets }: SessionsPorts, parts: MoveParts) {
  const { index, records, workspaces, logFiles, shifts } = parts;
  const journal = createJsonDocument<{ version: 1; transfers: Transfer[] }>({
    path: layout.agentSessionMovesPath,
    initial: () => ({ version: 1, transfers: [] }),
    parse(stored) {
      if (!isRecord(stored) || !Array.isArray(stored.transfers)) throw new Error("no transfers");
      return { version: 1, transfers: stored.transfers as Transfer[] };
    },
  });
  const pending = () => journal.read().value.transfers;
  // No older version may stay as a backup: it would have a finished transfer taken back.
  const note = (transfers: Transfer[]) => journal.write({ version: 1, transfers }, { dropsSecret: true });

  const isInRemovedProject = ({ workspaceId, storageLayout }: SessionPlace) =>
    storageLayout === "project" && !workspaces.get(workspaceId ?? "");

  /** Forward when the list has the new place, else back. Answers what is still unfinished, in words. */
  async function settle(isWanted: (sessionId: string) => boolean = () => true): Promise<string[]> {
    const unfinished: string[] = [];
    for (const transfer of pending().filter(({ to }) => isWanted(to.id))) {
      const { title, to } = transfer;
      try {
        const session = index.get(to.id);
        const steps = stepsOf(transfer, parts);
        // A list that was made anew may lack it. Then either copy can be the only whole one.
        if (!session) continue;
        // What lies in a project that was removed is the person's, and no reason to warn them at every start.
        if ([transfer.from, to].some(isInRemovedProject)) console.info(`[Agent 会话] 项目已移除，放弃清理 (${to.id})`);
        else if (isAt(session, to)) await steps.finish();
        else if (isAt(session, transfer.from)) await steps.takeBack();
        // Else its project has been bound anew since, and no copy is known to be the spare one.
        note(pending().filter((other) => other.to.id !== to.id));
      } catch (error) {
        console.error(`[Agent 会话] 会话迁移未完成，下次启动时继续 (${to.id}):`, error);
        unfinished.push(`「${title}」还有文件留在原处：${diskReason(error)}`);
      }
    }
    return unfinished;
  }

  /** All of them in one change of the list, so that no tree is ever torn. */
  async function carry(ids: string[], moved: (session: StoredAgentSession) => StoredAgentSession): Promise<void> {
    // Background tasks would go on working in a folder that is gone.
    if (ids.some(parts.keepsProcesses)) throw new Error("会话还有后台任务或服务在运行，请停止后再迁移");
    const isOwn = (id: string) => ids.includes(id);
    const [earlier] = await settle(isOwn);
    if (earlier) throw new Error(`上一次迁移尚未完成。${earlier}`);
    const transfers = ids
      .map(records.known)
      .map((one) => ({ title: one.title, from: sessionPlaceOf(one), to: sessionPlaceOf(moved(one)) }));
    const steps = transfers.map((transfer) => stepsOf(transfer, parts));
    for (const { obstacle } of steps) {
      const path = await obstacle();
      if (path) throw new Error(`目标工作区已存在同 ID 的会话数据，请先清理后再迁移: ${path}`);
    }
    note([...pending(), ...transfers]);
    try {
      const stamp = () => steps.map((one) => one.stamp()).join();
      for (let copied; copied !== stamp();) {
        copied = stamp();
        for (const { copyHistory } of steps) await copyHistory();
      }
      for (const { to } of transfers) workspaces.known(to.workspaceId!);
      const list = index.read();
      const revised = (one: StoredAgentSession) => ({ ...moved(one), revision: (one.revision ?? 0) + 1 });
      index.write({ ...list, sessions: list.sessions.map((one) => (isOwn(one.id) ? revised(one) : one)) });
    } catch (cause) {
      await settle(isOwn);
      throw new Error(diskReason(cause), { cause });
    }
    for (const session of records.list(true)) if (isOwn(session.id)) parts.announce.session(session);
    const [left] = await settle(isOwn);
    if (left) throw new Error(`会话已经迁移，但${left}。下次启动时会继续。`);
  }

  async function whileHeld(ids: string[], refusal: string, work: () => Promise<void>): Promise<void> {
    index.assertWritable();
    let hasBegun = false;
    const texts = { running: refusal, meanwhile: "会话正在迁移，请稍候再试" };
    const hold = async ([id, ...others]: string[]): Promise<void> => {
      if (id) return parts.withSessionLock(id, texts, () => hold(others));
      hasBegun = true;
      return shifts.run("", work);
    };
    await hold(ids).catch((cause: unknown) => {
      throw hasBegun ? cause : new Error(refusal, { cause });
    });
  }

  return {
    async moveToWorkspace(sessionId: string, workspaceId: string): Promise<StoredAgentSession> {
      const session = records.known(sessionId);
      if (session.workspaceId === workspaceId) return session;
      const target = workspaces.get(workspaceId);
      if (!target) throw new Error(`目标工作区不存在: ${workspaceId}`);
      if (target.degradedFromProject) throw new WorkspaceRootMissingError(target.name);
      if (target.rootPath) projectPath(target.rootPath, "sessions");
      const storageLayout = target.rootPath ? ("project" as const) : ("managed" as const);
      const parent = session.sourceDelegationId && records.get(session.parentSessionId ?? "");
      if (parent && parent.workspaceId !== workspaceId) throw new Error("委派子会话不能单独迁移，请迁移其父会话");

      const tree = deletionOrder(sessionId, records.list(true));
      const ids = tree.filter((id) => records.known(id).workspaceId !== workspaceId);
      const updatedAt = Date.now();
      // The runtimes' own memory is bound to the folder that they worked in; the next turn is told the history.
      await whileHeld(tree, BUSY, async () => {
        const bindings = new Map<string, Partial<StoredAgentSession> | undefined>();
        for (const id of ids) bindings.set(id, await presets().takeAlong(records.known(id), target.slug));
        const place = { workspaceId, storageLayout, updatedAt };
        // What was always allowed was meant for the files there.
        await carry(ids, (one) => ({ ...withoutRuntime(one), ...bindings.get(one.id), ...place, grants: [] }));
      });
      console.info(`[Agent 会话] 已迁移会话到工作区: ${session.title} → ${target.name}`);
      return records.known(sessionId);
    },

    /** The session works where it did, so the runtime goes on with what it knows. */
    changeLayout: (sessionId: string, storageLayout: "managed" | "project") =>
      whileHeld([sessionId], "会话正在运行", () =>
        carry([sessionId], ({ piSessionFile: file, ...session }) => {
          const moved = { ...session, storageLayout };
          return file ? { ...moved, piSessionFile: join(logFiles.runtimeFolderOf(moved), basename(file)) } : moved;
        }),
      ),

    unfinished: () => pending().map(({ to }) => to.id),

    /** In its turn, all of the sessions and of their transfers: these may have left files at both ends. */
    async removeWith(sessions: readonly SessionPlace[]): Promise<void> {
      const ids = new Set(sessions.map(({ id }) => id));
      const [left, others] = [
        pending().filter(({ to }) => ids.has(to.id)),
        pending().filter(({ to }) => !ids.has(to.id)),
      ];
      await parts.sessionData.removeWhole([...sessions, ...left.flatMap(({ from, to }) => [from, to])]);
      if (left.length > 0) note(others);
    },

    /** Before a workspace is deleted with all that lies in it. */
    async finishFrom(workspaceId: string): Promise<void> {
      const leaves = ({ from, to }: Transfer) => from.workspaceId === workspaceId && to.workspaceId !== workspaceId;
      await shifts.run("", () => settle());
      const left = pending().find((transfer) => leaves(transfer) && index.get(transfer.to.id));
      if (left) throw new Error(`会话「${left.title}」已移到别处，但还有文件留在这个项目里，现在不能删除它`);
    },

    /** Answers what cannot be finished now, in words. */
    finishInterrupted: async (): Promise<string[]> => (index.isReadOnly() ? [] : shifts.run("", () => settle())),
  };
}

function isAt(session: StoredAgentSession, place: SessionPlace): boolean {
  const { workspaceId, storageLayout } = sessionPlaceOf(session);
  return workspaceId === place.workspaceId && storageLayout === place.storageLayout;
}

function sessionPlaceOf({
  id,
  workspaceId = null,
  storageLayout = "managed",
  sdkSessionId,
}: StoredAgentSession): SessionPlace {
  return { id, workspaceId, storageLayout, ...(sdkSessionId && { sdkSessionId }) };
}

/** A session leaves every list at once, and the disk in the background. One that will not go is shown again. */
import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import { isDiskFull } from "@riziro/storage/files";
import type { SessionIndexStore } from "@riziro/storage/sessions";
import { messageOf } from "@riziro/shared";
import { deletionOrder } from "@riziro/shared/sessions";
import type { Announcements } from "../announcements";
import type { SessionPlace, StoredAgentSession } from "../interface";
import type { DeletionQueue, DeletionRequest } from "./queue";

export type Deletion = ReturnType<typeof createDeletion>;

interface DeletionParts {
  removeSessionData(places: readonly SessionPlace[]): Promise<void>;
  queue: DeletionQueue;
  index: SessionIndexStore;
  announce: Announcements;
  /** Ends all that goes on in it. */
  release(sessionId: string): Promise<void>;
  /** The session's files would stay, and bring it back with the folder. So the deletion waits for the project. */
  isProjectAway(request: DeletionRequest): boolean;
}

const ATTEMPTS = 3;
const RETRY_MS = 500;
const LONGEST_STOP_MS = 10_000;
const LONGEST_WORKSPACE_MS = 30_000;

export function createDeletion(parts: DeletionParts) {
  const { queue, index, announce } = parts;
  /** By request. The record may be gone by the time somebody has to be told. */
  const titles = new Map<string, string>();
  let runner: Promise<void> | undefined;
  let isClosed = false;

  const tell = ({ id, sessionId }: DeletionRequest, status: "pending" | "completed" | "failed", error?: string) =>
    announce.deletion({ requestId: id, status, sessionId, title: titles.get(id) ?? "", ...(error && { error }) });

  function request(roots: readonly StoredAgentSession[], reason: "user" | "workspace"): DeletionRequest[] {
    index.assertWritable();
    const { sessions } = index.read();
    const waiting = queue.requests();
    const requests = roots.map(({ id: sessionId, workspaceId }): DeletionRequest => {
      const sessionIds = deletionOrder(sessionId, sessions).reverse();
      const earlier = waiting.find((other) => other.sessionId === sessionId);
      if (earlier) return { ...earlier, sessionIds: [...new Set([...earlier.sessionIds, ...sessionIds])] };
      const place = workspaceId ? { workspaceId } : {};
      return { id: randomUUID(), sessionId, sessionIds, ...place, requestedAt: Date.now(), reason, attempts: 0 };
    });
    queue.store([...new Map([...waiting, ...requests].map((one) => [one.id, one])).values()]);
    for (const [place, one] of requests.entries()) {
      titles.set(one.id, roots[place]!.title);
      one.sessionIds.forEach(announce.gone);
      tell(one, "pending");
    }
    void work();
    return requests;
  }

  const isPossible = (request: DeletionRequest) => !parts.isProjectAway(request);

  /** Resolves when nothing is left that can be deleted now. */
  function work(): Promise<void> {
    if (index.isReadOnly()) return Promise.resolve();
    return (runner ??= Promise.resolve().then(async () => {
      try {
        // Sessions that wait for their folder to be there again do nothing more meanwhile.
        for (const { sessionIds } of queue.requests().filter((one) => !isPossible(one))) {
          for (const id of sessionIds) void stop(id);
        }
        for (let next; !isClosed && (next = queue.requests().filter(isPossible)).length > 0;) await attempt(next);
      } catch (error) {
        console.error("[Agent 会话] 记录删除失败次数时队列不可写，暂停本轮消费:", error);
      } finally {
        runner = undefined;
      }
    }));
  }

  /** All that wait go together: what it costs to delete one grows with all that stay. */
  async function attempt(requests: readonly DeletionRequest[]): Promise<void> {
    const places = new Map<DeletionRequest, SessionPlace[]>();
    const failures = new Map<DeletionRequest, unknown>();
    for (const request of requests) {
      try {
        if (!isClosed) places.set(request, await takeOut(request));
      } catch (error) {
        failures.set(request, error);
      }
    }
    try {
      await parts.removeSessionData([...places.values()].flat());
      leave([...places.keys()], "completed");
    } catch (error) {
      for (const request of places.keys()) failures.set(request, error);
    }
    for (const [request, error] of failures) fail(request, error);
    if (failures.size > 0) await pause(RETRY_MS, undefined, { ref: false });
  }

  /** From then on nothing is appended for its sessions any more. Answers where they lie. */
  async function takeOut(request: DeletionRequest): Promise<SessionPlace[]> {
    const { sessionId, sessionIds, workspaceId = null } = request;
    // Parents stop first, so that they start nothing new; children go first, so that none is left without a parent.
    for (const id of sessionIds) await stop(id);
    const withLateChildren = deletionOrder(sessionId, index.read().sessions);
    const late = withLateChildren.filter((id) => !sessionIds.includes(id));
    for (const id of late) await stop(id);
    late.forEach(announce.gone);
    const ids = [...late, ...sessionIds.toReversed()];
    const noted = (id: string) => request.places?.find((place) => place.id === id);
    const places = ids.map((id): SessionPlace => index.get(id) ?? noted(id) ?? { id, workspaceId });
    try {
      renew({ ...request, sessionIds: ids.toReversed(), places: places.map(placeAlone) });
    } catch (error) {
      // On a full disk there is room for the list once the sessions are gone.
      if (!isDiskFull(error)) throw error;
    }
    for (const id of ids) {
      const session = index.remove(id);
      if (session) console.info(`[Agent 会话] 已删除会话: ${session.title} (${id})`);
      else console.info(`[Agent 会话] 会话不存在，继续清理残留文件: ${id}`);
    }
    return places;
  }

  const renew = (request: DeletionRequest) =>
    queue.store(queue.requests().map((other) => (other.id === request.id ? request : other)));

  function fail(request: DeletionRequest, error: unknown): void {
    console.error(`[Agent 会话] 后台删除失败 (${request.sessionId}):`, error);
    const attempts = request.attempts + 1;
    if (attempts < ATTEMPTS) {
      const now = queue.requests().find(({ id }) => id === request.id) ?? request;
      return renew({ ...now, attempts });
    }
    console.error(`[Agent 会话] 删除连续失败，已放弃并恢复显示: ${request.sessionId}`);
    leave([request], "failed", messageOf(error));
    for (const session of index.read().sessions) {
      if (request.sessionIds.includes(session.id) && !queue.names(session.id)) announce.session(session);
    }
  }

  function leave(requests: readonly DeletionRequest[], status: "completed" | "failed", error?: string): void {
    const ids = new Set(requests.map(({ id }) => id));
    queue.store(queue.requests().filter(({ id }) => !ids.has(id)));
    for (const request of requests) {
      tell(request, status, error);
      titles.delete(request.id);
    }
  }

  async function stop(id: string): Promise<void> {
    try {
      if (!(await endsWithin(parts.release(id), LONGEST_STOP_MS))) throw new Error("停止超时");
    } catch (error) {
      console.warn(`[Agent 会话] 停止失败，转为强制删除 (${id}):`, error);
    }
  }

  return {
    work,
    async request(session: StoredAgentSession): Promise<string> {
      try {
        return request([session], "user")[0]!.id;
      } catch (error) {
        if (!isDiskFull(error)) throw error;
        // Deleting is how a person makes room, so the files go before the wish can be written down.
        await stop(session.id);
        await parts.removeSessionData([session]);
        return request([session], "user")[0]!.id;
      }
    },
    async deleteSessionsOf(workspaceId: string): Promise<void> {
      const sessionsOf = () => index.read().sessions.filter((session) => session.workspaceId === workspaceId);
      request(sessionsOf(), "workspace");
      await endsWithin(work(), LONGEST_WORKSPACE_MS);
      if (sessionsOf().length > 0)
        console.warn(`[Agent 工作区] 仍有会话未完成删除，继续移除工作区索引: ${workspaceId}`);
    },
    /** Before a workspace's folder is out of reach: what is left there would come back with it. */
    async finishIn(workspaceId: string): Promise<void> {
      await endsWithin(work(), LONGEST_WORKSPACE_MS);
      if (queue.requests().some((request) => request.workspaceId === workspaceId && isPossible(request))) {
        throw new Error("这个项目里还有会话正在删除，请稍后再移除项目");
      }
    },
    close(): void {
      isClosed = true;
    },
  };
}

async function endsWithin(work: Promise<unknown>, limitMs: number): Promise<boolean> {
  const timer = new AbortController();
  const isOver = pause(limitMs, false, { signal: timer.signal, ref: false }).catch(() => false);
  return Promise.race([work.then(() => true), isOver]).finally(() => timer.abort());
}

const placeAlone = ({ id, workspaceId, storageLayout, sdkSessionId, parentSessionId }: SessionPlace): SessionPlace => ({
  id,
  workspaceId,
  storageLayout,
  sdkSessionId,
  parentSessionId,
});

/** Sessions, turns and rewinds for a developer's scripts. */
import { randomUUID } from "node:crypto";
import type { IncomingMessage } from "node:http";
import type { TurnAttribution } from "@riziro/storage/shadow-git";
import { isRecord } from "@riziro/shared";
import type { RewindRequest } from "@riziro/shared/messages";
import { normalizeAgentRuntime } from "@riziro/shared/sessions";
import * as z from "zod";
import type { Captures } from "../../../way-back/captures";
import type { Rewind } from "../../../way-back/rewind";
import type { Runs } from "../../../agents/runs";
import type { Sessions } from "../../../workplace/sessions";
import type { DebugRoutes } from ".";

/**
 * The routes keep no state between requests: sessions, turns and plans live behind these ports,
 * each narrowed to the methods used here.
 */
export interface AgentRoutePorts {
  sessions: Pick<Sessions, "listSessions" | "getSession" | "createSession" | "updateSession" | "withSessionLock">;
  runs: Pick<Runs, "deliver">;
  captures: Pick<Captures, "attributionsOf" | "previewTurns" | "restoreTurns">;
  rewind: Pick<Rewind, "prepare" | "execute">;
}

/**
 * That is 1,048,576 bytes; a body of exactly this size passes, one byte more is refused.
 */
const MAX_BODY_BYTES = 1024 ** 2;
const LOCK_TEXTS = { running: "会话正在运行中，请停止后再回退", meanwhile: "会话正在回退，请稍候再试" };

const text = z.string().min(1);
const permissionMode = z.enum(["plan", "auto", "bypassPermissions"]).default("bypassPermissions");
/**
 * The kind decides which id is needed: none for the session's start, messageUuid for a message,
 * turnId for either side of a turn. The satisfies clause makes the compiler object when a target
 * parsed here no longer fits a rewind request.
 */
const target = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("session-start") }),
  z.object({ kind: z.literal("message"), messageUuid: text }),
  z.object({ kind: z.enum(["before-turn", "after-turn"]), turnId: text }),
]) satisfies z.ZodType<RewindRequest["target"]>;

export function createAgentRoutes({ sessions, runs, captures, rewind }: AgentRoutePorts): DebugRoutes {
  return {
    "GET /sessions": () => ({
      sessions: sessions.listSessions(true).map(({ id, title, workspaceId, agentRuntime, updatedAt }) => ({
        id,
        title,
        workspaceId,
        agentRuntime,
        updatedAt,
      })),
    }),

    // The request's url is a path with a query, which URL refuses without a base. Only the query
    // is read, so the host has no effect.
    async "GET /attributions"({ url = "" }) {
      const sessionId = new URL(url, "http://localhost").searchParams.get("sessionId");
      if (!sessionId) throw new Error("缺少 sessionId");
      const workspaceId = sessions.getSession(sessionId)?.workspaceId;
      if (!workspaceId) throw new Error("会话不存在或没有绑定工作区");
      return { sessionId, workspaceId, turns: (await captures.attributionsOf(sessionId)).map(describeTurn) };
    },

    async "POST /sessions"(request) {
      const { runtime, ...fields } = await readBody(request, {
        title: text.default("自动调试回退验证"),
        channelId: text,
        workspaceId: text,
        permissionMode,
        modelId: text.optional(),
        runtime: text.optional(),
      });
      const { id } = sessions.createSession({ ...fields, agentRuntime: normalizeAgentRuntime(runtime) });
      // Records the mode as the user's choice, even where it came from the default; the answer is
      // built from the updated session.
      const session = sessions.updateSession(id, {
        permissionMode: fields.permissionMode,
        permissionModeSource: "user",
      });
      const { workspaceId, agentRuntime } = session;
      return { sessionId: id, workspaceId, runtime: agentRuntime, permissionMode: session.permissionMode };
    },

    async "POST /send"(request) {
      // The shape is built anew for each request, so the default uuid differs each time; the
      // caller learns it from the answer.
      const { permissionMode: permissionModeOverride, ...fields } = await readBody(request, {
        sessionId: text,
        userMessage: text,
        channelId: text,
        uuid: text.default(randomUUID()),
        permissionMode,
        modelId: text.optional(),
        workspaceId: text.optional(),
      });
      // This is not awaited: the answer says that the message was taken, not that the turn went
      // well. A later failure goes to the log.
      runs
        .deliver({ ...fields, permissionModeOverride, initiator: "user", startedAt: Date.now() }, { source: "bridge" })
        .catch((error: unknown) => console.error("[Debug Channel] 运行失败:", error));
      return { accepted: true, sessionId: fields.sessionId, uuid: fields.uuid };
    },

    async "POST /rewind"(request) {
      const { execute, ...wanted } = await readBody(request, {
        sessionId: text,
        target,
        execute: z.boolean().optional(),
        mode: z.enum(["conversation", "files", "both"]).default("both"),
      });
      // Without execute, the plan is the whole answer. With it, the order repeats the plan's id
      // and revision, which ties the execution to what was prepared here.
      const { plan } = await rewind.prepare(wanted, "debug");
      if (!execute) return { prepared: true, plan };
      const order = { sessionId: plan.sessionId, planId: plan.planId, expectedRevision: plan.revision };
      return { prepared: true, plan, result: await rewind.execute(order, "debug") };
    },

    async "POST /restore-shadow"(request) {
      const { sessionId, turnId, dryRun } = await readBody(request, {
        sessionId: text,
        turnId: text,
        dryRun: z.boolean().optional(),
      });
      // A single turn goes as a list of one. A dry run returns the preview without taking the
      // session lock, whereas restoring runs inside it.
      const order = { sessionId, turnIds: [turnId] };
      if (dryRun) return captures.previewTurns(order);
      return sessions.withSessionLock(sessionId, LOCK_TEXTS, () => captures.restoreTurns(order));
    },
  };
}

function describeTurn(turn: TurnAttribution) {
  const { turnId, startedAt, endedAt, turnIdSource, partial, beforeCommitId, afterCommitId } = turn;
  const changes = turn.changes.map(({ path, absolutePath, status, attribution }) => ({
    // A turn has the same roots at both of its ends.
    path,
    absolutePath,
    status,
    attribution,
    rootIntroduced: false,
  }));
  return { turnId, startedAt, endedAt, turnIdSource, partial, beforeCommitId, afterCommitId, changes };
}

/**
 * Returns the fields with their defaults filled in, or throws for the first one that fails. An
 * empty body counts as {}, so it is reported as a missing field and not as a JSON error.
 */
async function readBody<Shape extends z.ZodRawShape>(request: IncomingMessage, shape: Shape) {
  const chunks: Buffer[] = [];
  let size = 0;
  // Read to its end all the same: a connection that is torn down carries no answer.
  for await (const chunk of request as AsyncIterable<Buffer>)
    if ((size += chunk.length) <= MAX_BODY_BYTES) chunks.push(chunk);
  if (size > MAX_BODY_BYTES) throw new Error("请求体过大");
  const body: unknown = JSON.parse(Buffer.concat(chunks).toString("utf8").trim() || "{}");
  if (!isRecord(body)) throw new Error("请求体必须是 JSON 对象");
  // Zod leaves the input out of its issues unless asked, and the input tells the two texts apart:
  // a missing sessionId gives 缺少 sessionId, an empty one gives sessionId 无效.
  const read = z.object(shape).safeParse(body, { reportInput: true });
  if (read.success) return read.data;
  const { path, input } = read.error.issues[0]!;
  throw new Error(input === undefined ? `缺少 ${path.join(".")}` : `${path.join(".")} 无效`);
}

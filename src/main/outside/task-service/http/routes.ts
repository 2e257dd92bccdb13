/** Which request asks for what. */
import type { ServerResponse } from "node:http";
import type { TaskGateway } from "../gateway/gateway";
import type { Caller } from "../protocol/capabilities";
import { ProtocolError } from "../protocol/protocol-error";
import type { TaskArtifact } from "../protocol/task";
import { streamTaskEvents } from "./event-stream";

export interface RoutePorts {
  gateway: TaskGateway;
  readArtifactContent(artifact: TaskArtifact): Promise<{ content: string; mimeType: string } | undefined>;
}

interface Exchange {
  /** With the rights that it has by now. Throws when the person has revoked the pairing. */
  callerNow(): Caller;
  /**
   * Unlike `callerNow` it doesn't throw, so a running stream can ask before each frame that it
   * writes.
   */
  isStillAllowed(): boolean;
  method: string;
  path: string;
  query: URLSearchParams;
  readBody(): Promise<Record<string, unknown>>;
  response: ServerResponse;
}

interface Answer {
  status?: number;
  payload: object;
}

/** Undefined when the answer is already on its way. */
type Route = (exchange: Exchange, id: string) => Answer | undefined | Promise<Answer | undefined>;

/** Of one client: enough for a stream of each of its tasks, and connections are left for the others. */
const MOST_STREAMS = 100;

export function createRoutes({ gateway, readArtifactContent }: RoutePorts) {
  // Open streams by the caller's `agentId`. An entry falls back to 0 and is never removed.
  const streams = new Map<string, number>();
  function countStream({ agentId }: Caller, response: ServerResponse): void {
    const count = streams.get(agentId) ?? 0;
    // Checked before counting, so with 100 streams open the next is refused and leaves the number
    // as it was.
    if (count >= MOST_STREAMS) {
      throw new ProtocolError("AGENT_BUSY", `最多同时打开 ${MOST_STREAMS} 个事件流`, { retryable: true });
    }
    streams.set(agentId, count + 1);
    // Registered before the stream starts, so a place is given back even when `streamTaskEvents`
    // refuses a bad `after`: the refusal closes this same response.
    response.once("close", () => streams.set(agentId, streams.get(agentId)! - 1));
  }

  // Keys are built like the name in the function below: method, kind, "*" for an id, then the
  // part.
  const routes: Readonly<Record<string, Route>> = {
    "GET agents": ({ query }) => ({
      payload: { agents: gateway.discoverAgents(query.get("capability") ?? undefined) },
    }),

    "POST tasks": async ({ callerNow, readBody }) => {
      // The order matters twice. `actor` comes after the spread, so an `actor` in the body can't
      // replace the paired one. The body is awaited first, so a pairing revoked while it was
      // arriving is noticed here.
      const envelope = { ...(await readBody()), actor: { agentId: callerNow().agentId } };
      const submitted = await gateway.submitTask(envelope, callerNow);
      return { status: submitted.deduplicated ? 200 : 201, payload: submitted };
    },
    "GET tasks *": ({ callerNow }, taskId) => ({ payload: { task: gateway.getTask(callerNow(), taskId) } }),
    "GET tasks * events": ({ callerNow, query, response, isStillAllowed }, taskId) => {
      // The task itself is dropped. If this throws, no stream has been counted and no header sent,
      // so the client still gets a JSON refusal.
      gateway.getTask(callerNow(), taskId);
      countStream(callerNow(), response);
      streamTaskEvents(response, gateway, { taskId, after: query.get("after") ?? "0", isStillAllowed });
      return undefined;
    },
    "POST tasks * cancel": async ({ callerNow, readBody }, taskId) => {
      // Nothing of the body is used here, but reading it gives the answer its `requestId`, and a
      // malformed body is refused before anything is cancelled.
      await readBody();
      return { payload: { task: gateway.cancelTask(callerNow(), taskId) } };
    },
    "GET tasks * result": ({ callerNow }, taskId) => {
      const result = gateway.getTaskResult(callerNow(), taskId);
      if (!result) throw new ProtocolError("TASK_NOT_FOUND", `任务 ${taskId} 还没有结果`);
      return { payload: { result } };
    },
    "GET tasks * artifacts": ({ callerNow }, taskId) => ({
      payload: { artifacts: gateway.listArtifacts(callerNow(), taskId) },
    }),

    "GET artifacts *": async ({ callerNow, query }, artifactId) => {
      const artifact = gateway.getArtifact(callerNow(), artifactId);
      // Only exactly `content=1` reads the content; otherwise the artifact's description is the
      // whole answer.
      if (query.get("content") !== "1") return { payload: { artifact } };
      const read = await readArtifactContent(artifact);
      if (!read) throw new ProtocolError("ARTIFACT_NOT_FOUND", `产物 ${artifactId} 内容不存在`);
      return { payload: { artifact, ...read } };
    },
  };

  return async (exchange: Exchange): Promise<Answer | undefined> => {
    const { method, path } = exchange;
    // "/v1/tasks/t1/events" with GET becomes "GET tasks * events" with the id "t1". Empty segments
    // are dropped, so a trailing slash changes nothing.
    const [version, kind = "", id, part] = path.split("/").filter(Boolean);
    const name = [method, kind, ...(id ? ["*"] : []), ...(part ? [part] : [])].join(" ");
    if (version === "v1" && Object.hasOwn(routes, name)) return routes[name]!(exchange, id ?? "");
    // Reached by GET "/v1/tasks", for example, since POST has matched above.
    if (version === "v1" && kind === "tasks" && !id) throw new ProtocolError("TASK_NOT_FOUND", "缺少 taskId");
    throw new ProtocolError("VALIDATION_FAILED", `未知端点 ${method} ${path}`, { status: 404 });
  };
}

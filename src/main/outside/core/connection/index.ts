/** A connection to one Core: who it is, what it can do, requests, and its events as long as somebody works with it. */
import { setTimeout as wait } from "node:timers/promises";
import { isRecord, messageOf } from "@riziro/shared";
import { CORE_PROTOCOL_VERSION, LENDS_DESKTOP, OLDEST_CORE_VERSION, type CoreIdentity } from "@riziro/shared/core";
import type { CoreCall } from "../wire/calls";
import type { CoreClient } from "../selection";
import { createDesktopHost } from "./desktop-host";
import { createDoneOnce } from "./done-once";
import { createCoreLine, type CoreLine, type CoreLinePorts } from "./line";
import { CoreClientError, createCoreRequests, type CoreRequests, type CoreWay } from "./requests";

export { CoreClientError, type CoreWay } from "./requests";

export interface CoreConnectionPorts extends Omit<CoreLinePorts, "serve"> {
  /** For what the Core asks of this desktop: somebody else's Core begins to count anew with each connection. */
  createHost(): CoreLinePorts["serve"];
}

export interface CoreConnection extends CoreClient {
  /** Who has answered last. */
  readonly identity: CoreIdentity | undefined;
  readonly isOpen: boolean;
  /** By this way from now on, also when it is open already. When somebody else is there, all stays as it was. */
  open(way: CoreWay): Promise<void>;
  probeLatency: CoreLine["probeLatency"];
  /** Nobody listens any more. What was asked may still be answered, until `close`. */
  hangUp(): void;
  close(): void;
}

const CONNECT_MS = 10_000;
/** Whoever stops an agent does not wait longer for a message before it. */
const LONGEST_ARRIVAL_MS = 5000;
const NO_CORE = "这个地址不是 Core";
const CLOSED = "远程 Core 连接已关闭";

/** Asks who is there, and refuses another one than expected. */
export async function identifyCore(way: CoreWay, expectedCoreId?: string): Promise<CoreIdentity> {
  const identity = await createCoreRequests(way)
    .identity(CONNECT_MS)
    .catch((error: unknown) => {
      throw error instanceof CoreClientError && error.status === 404 ? new CoreClientError(NO_CORE, 404) : error;
    });
  // Another server has answered with a page of its own.
  if (!isRecord(identity)) throw new CoreClientError(NO_CORE);
  const { protocolVersion, version, coreId } = identity;
  if (protocolVersion !== CORE_PROTOCOL_VERSION) throw new Error(`Core 协议版本不兼容: ${protocolVersion}`);
  if (!version || version.localeCompare(OLDEST_CORE_VERSION, "en", { numeric: true }) < 0) {
    const found = version || "(未知)";
    throw new Error(`远程 Core 版本 ${found} 低于最低要求 ${OLDEST_CORE_VERSION}，请先升级 Core`);
  }
  if (typeof coreId !== "string" || coreId.trim() === "") throw new Error("远程 Core 未返回有效身份");
  if (expectedCoreId !== undefined && coreId !== expectedCoreId) throw new Error("这是另一台内核，请添加为新连接");
  return identity;
}

/** The connection opens when it is told to, and whoever is told that it was lost has it opened again. */
export function createCoreConnection(coreId: string, ports: CoreConnectionPorts): CoreConnection {
  let isOver = false;
  /** What was asked by the way that is open now, or was open last. */
  let asked = new AbortController();
  let identity: CoreIdentity | undefined;
  let requests: CoreRequests | undefined;
  let isReady = false;
  let lendsDesktop = false;
  let serve = ports.createHost();
  const line = createCoreLine({
    ...ports,
    async serve(request) {
      if (lendsDesktop) return serve(request);
      const { coreId, sessionId, runId, requestId } = request;
      return { coreId, sessionId, runId, requestId, ok: false, error: "这台桌面不向此 Core 提供工具" };
    },
    lost() {
      // Until the line is ready its opener hears of this as a failure.
      if (!isReady) return;
      isReady = false;
      ports.lost();
    },
  });

  const host = createDesktopHost(line.command);
  const isOpen = () => isReady && line.isOpen;
  const doneOnce = createDoneOnce();
  /** By session: resolves when the last message to it has been answered. */
  const arrivals = new Map<string, Promise<unknown>>();

  async function sendMessage(call: CoreCall, sessionId: string): Promise<unknown> {
    if (lendsDesktop) await host.bind(sessionId);
    return requests!.ask(call);
  }

  function hangUp(): void {
    isOver = true;
    isReady = false;
    line.close();
  }

  return {
    get identity() {
      return identity;
    },
    get capabilities() {
      return identity?.capabilities ?? [];
    },
    get isOpen() {
      return isOpen();
    },
    async open(way) {
      const found = await identifyCore(way, coreId).catch((error: unknown) => {
        // Who does not answer this will not answer what was asked before, either. What became of that nobody knows.
        if (!isOpen()) asked.abort(new Error(messageOf(error), { cause: error }));
        throw error;
      });
      if (isOver) throw new CoreClientError(CLOSED);
      await line.open(way, CONNECT_MS);
      identity = found;
      // The way before may be dead without a word. Whoever waits there looks here what became of it.
      asked.abort(new Error("与 Core 的连接中断过，请先看看结果，再决定是否重试"));
      asked = new AbortController();
      requests = createCoreRequests(way, asked.signal);
      if (way.isPaired) serve = ports.createHost();
      // Somebody else's Core is not lent this desktop unless it says that it knows how to ask.
      lendsDesktop = !way.isPaired || found.capabilities.includes(LENDS_DESKTOP);
      if (lendsDesktop) await host.register();
      if (!line.isOpen) throw new CoreClientError("Core 连接已断开");
      isReady = true;
      doneOnce.opened();
    },
    async ask(asked) {
      if ("type" in asked) return line.command(asked);
      const { behindMessageTo, isDoneOnce, ...call } = asked;
      if (!requests) throw new CoreClientError("Core 尚未连接");
      const arrival = behindMessageTo && arrivals.get(behindMessageTo);
      if (arrival) await Promise.race([arrival, wait(LONGEST_ARRIVAL_MS, undefined, { ref: false })]);
      if (isDoneOnce) return doneOnce.ask(requests, call);
      const { route, id } = call;
      if (route !== "sendMessage" || !id) return requests.ask(call);
      const answer = sendMessage(call, id);
      const arrived: Promise<unknown> = Promise.allSettled([answer]).then(
        () => arrivals.get(id) === arrived && arrivals.delete(id),
      );
      arrivals.set(id, arrived);
      return answer;
    },
    probeLatency: line.probeLatency,
    hangUp,
    close() {
      hangUp();
      asked.abort(new Error(CLOSED));
    },
  };
}

/** A connection to one Core: who it is, what it can do, requests, and its events as long as somebody works with it. */
import { messageOf } from "@riziro/shared";
import { CORE_PROTOCOL_VERSION, OLDEST_CORE_VERSION, type CoreIdentity } from "@riziro/shared/core";
import type { CoreClient } from "../selection";
import { createDesktopHost } from "./desktop-host";
import { createCoreLine, type CoreLine, type CoreLinePorts } from "./line";
import { createCoreRequests, type CoreRequests, type CoreWay } from "./requests";

export { CoreClientError, type CoreWay } from "./requests";

export interface CoreConnection extends CoreClient {
  /** Who has answered last. */
  readonly identity: CoreIdentity | undefined;
  readonly isOpen: boolean;
  /** By this way from now on, also when it is open already. When somebody else is there, all stays as it was. */
  open(way: CoreWay): Promise<void>;
  probeLatency: CoreLine["probeLatency"];
  close(): void;
}

const CONNECT_MS = 10_000;

/** Asks who is there, and refuses another one than expected. */
export async function identifyCore(way: CoreWay, expectedCoreId?: string): Promise<CoreIdentity> {
  const identity = await createCoreRequests(way).identity(CONNECT_MS);
  const { protocolVersion, version, coreId } = identity ?? {};
  if (protocolVersion !== CORE_PROTOCOL_VERSION) throw new Error(`Core 协议版本不兼容: ${protocolVersion}`);
  if (!version || version.localeCompare(OLDEST_CORE_VERSION, "en", { numeric: true }) < 0) {
    const found = version || "(未知)";
    throw new Error(`远程 Core 版本 ${found} 低于最低要求 ${OLDEST_CORE_VERSION}，请先升级 Core`);
  }
  if (typeof coreId !== "string" || coreId.trim() === "") throw new Error("远程 Core 未返回有效身份");
  if (expectedCoreId !== undefined && coreId !== expectedCoreId) throw new Error("这是另一台内核，请添加为新连接");
  return identity;
}

/** It opens when it is told to, and whoever is told that it was lost has it opened again. */
export function createCoreConnection(coreId: string, ports: CoreLinePorts): CoreConnection {
  const ended = new AbortController();
  /** What was asked over the line that is open now, or was open last. */
  let asked = new AbortController();
  let identity: CoreIdentity | undefined;
  let requests: CoreRequests | undefined;
  let isOpen = false;
  const line = createCoreLine({
    ...ports,
    lost() {
      // Whoever opens it hears of that as a failure.
      if (!isOpen) return;
      isOpen = false;
      ports.lost();
    },
  });

  const host = createDesktopHost(line.command);

  return {
    get identity() {
      return identity;
    },
    get capabilities() {
      return identity?.capabilities ?? [];
    },
    get isOpen() {
      return isOpen;
    },
    async open(way) {
      const found = await identifyCore(way, coreId).catch((error: unknown) => {
        // Who does not answer this will not answer what was asked before, either. What became of that nobody knows.
        if (!isOpen) asked.abort(new Error(messageOf(error), { cause: error }));
        throw error;
      });
      ended.signal.throwIfAborted();
      identity = found;
      if (asked.signal.aborted) asked = new AbortController();
      requests = createCoreRequests(way, AbortSignal.any([ended.signal, asked.signal]));
      isOpen = false;
      await line.open(way, CONNECT_MS);
      await host.register();
      isOpen = true;
    },
    async ask(call) {
      if (call.route === "sendMessage" && call.id) await host.bind(call.id);
      return requests!.ask(call);
    },
    probeLatency: line.probeLatency,
    close() {
      ended.abort(new Error("远程 Core 连接已关闭"));
      isOpen = false;
      line.close();
    },
  };
}

/** A connection to one Core: who it is, what it can do, requests, and its events as long as somebody works with it. */
import type { HttpClient } from "@riziro/desktop/network";
import { CORE_PROTOCOL_VERSION, OLDEST_CORE_VERSION, type CoreIdentity } from "@riziro/shared/core";
import type { CoreTargetStatus } from "@riziro/shared/core-target";
import type { CoreClient } from "../selection";
import { createDesktopHost } from "./desktop-host";
import { createCoreLine, type CoreLine, type CoreLinePorts } from "./line";
import { createCoreRequests, type CoreAddress } from "./requests";

export { CoreClientError, type CoreAddress } from "./requests";

export interface CoreConnection extends CoreClient {
  readonly identity: CoreIdentity;
  readonly status: CoreTargetStatus;
  /** Why it is not connected. */
  readonly lastError?: string | undefined;
  probeLatency: CoreLine["probeLatency"];
  close(): void;
}

export interface ConnectionPorts extends Omit<CoreLinePorts, "lost"> {
  /** It was lost, or has come back. */
  changed(status: CoreTargetStatus): void;
}

const CONNECT_MS = 10_000;
const RECONNECT_MS = 500;
const LATER_RECONNECT_MS = 3000;

/** Asks who is there, and refuses another one than expected. */
export async function identifyCore(
  http: HttpClient,
  address: CoreAddress,
  expectedCoreId?: string,
): Promise<CoreIdentity> {
  const identity = await createCoreRequests(http, address).identity(CONNECT_MS);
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

/** Resolves when it is connected. From then on it comes back by itself until it is closed. */
export async function connectToCore(
  http: HttpClient,
  address: CoreAddress,
  expectedCoreId: string,
  ports: ConnectionPorts,
): Promise<CoreConnection> {
  const ended = new AbortController();
  const requests = createCoreRequests(http, address, ended.signal);
  let identity = await identifyCore(http, address, expectedCoreId);
  let status: CoreTargetStatus = "connected";
  let lastError: string | undefined;
  let timer: NodeJS.Timeout | undefined;
  const line = createCoreLine(http, address, {
    ...ports,
    lost() {
      become("connecting", "Core 连接已断开");
      timer = setTimeout(() => void comeBack(), RECONNECT_MS).unref();
    },
  });

  const host = createDesktopHost(line.command);

  function become(next: CoreTargetStatus, error?: string): void {
    if (ended.signal.aborted) return;
    status = next;
    lastError = error;
    ports.changed(next);
  }

  async function comeBack(): Promise<void> {
    try {
      identity = await identifyCore(http, address, expectedCoreId);
      await line.open(CONNECT_MS);
      if (ended.signal.aborted) return line.close();
      await host.register();
      become("connected");
    } catch (error) {
      if (ended.signal.aborted) return;
      become("error", (error as Error).message);
      timer = setTimeout(() => void comeBack(), LATER_RECONNECT_MS).unref();
    }
  }

  await line.open(CONNECT_MS);
  await host.register();
  return {
    get identity() {
      return identity;
    },
    get capabilities() {
      return identity.capabilities;
    },
    get status() {
      return status;
    },
    get lastError() {
      return lastError;
    },
    async ask(call) {
      if (call.route === "sendMessage" && call.id) await host.bind(call.id);
      return requests.ask(call);
    },
    probeLatency: line.probeLatency,
    close() {
      ended.abort(new Error("远程 Core 连接已关闭"));
      clearTimeout(timer);
      line.close();
    },
  };
}

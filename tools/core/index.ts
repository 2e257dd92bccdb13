/**
 * A Core for trials: this project's own host without windows, in a root of its own, behind the protocol that desktops speak
 * with a Core. What it answers is real: its agents work on its files. Only the protocol is written here.
 */
import { createServer, type IncomingMessage, type Server } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { createMemoryDesktop, type MemoryPage } from "@riziro/desktop/memory";
import { layoutOf } from "@riziro/session-store/root";
import { CORE_PROTOCOL_VERSION, coreSocket, routeOf, type CoreIdentity } from "@riziro/shared/core";
import type { RequestName } from "@riziro/shared/messages";
import { WebSocketServer } from "ws";
import { createHost } from "../../src/main/app";
import { createEvents } from "./events";
import { capabilitiesOf, requestFor } from "./operations";

export interface CoreOptions {
  /** Where its data lies. */
  root: string;
  token: string;
  coreId: string;
  port?: number;
  /** With a certificate it speaks TLS. PEM. */
  certificate?: { key: string; cert: string };
  /** What an older Core cannot do yet. */
  without?: readonly string[];
  version?: string;
  shadowThreadProgram?: string;
}

export type Core = Awaited<ReturnType<typeof startCore>>;

export async function startCore(options: CoreOptions) {
  const { root, token, coreId, port = 0, certificate, without = [], version = "1.0.0", shadowThreadProgram } = options;
  const desktop = createMemoryDesktop();
  const ground = { layout: layoutOf(root), isPackaged: true, onSecondStart: () => () => {}, release: async () => {} };
  const host = createHost({ ground, desktop, ...(shadowThreadProgram && { shadowThreadProgram }) });
  await host.start();
  const { page } = desktop.windows.all()[0]!;
  const events = createEvents(page);
  const capabilities = capabilitiesOf(desktop.messages.handledNames()).filter((each) => !without.includes(each));
  const identity: CoreIdentity = {
    ...{ protocolVersion: CORE_PROTOCOL_VERSION, version, coreId, capabilities },
    platform: process.platform,
  };

  async function answer(request: IncomingMessage): Promise<[status: number, answer: unknown]> {
    const url = new URL(request.url!, "http://core");
    const found = routeOf(request.method!, url.pathname);
    if (!found) return [404, { error: "not_found", code: "not_found" }];
    if (request.headers.authorization !== `Bearer ${token}`) return [401, { error: "Core Token 无效" }];
    const body = request.method === "POST" ? ((await json(request)) as Record<string, never>) : {};
    if (found.route === "identity") return [200, identity];
    const [name, args] = requestFor(found, body, url.searchParams);
    const result = await ask(page, name, args);
    return [200, found.route === "operation" ? { result } : result];
  }

  const respond: Parameters<typeof createServer>[1] = (request, response) => {
    void answer(request)
      .catch((error: Error): [number, unknown] => [400, { error: error.message }])
      .then(([status, value]) => {
        response.writeHead(status, { "content-type": "application/json" });
        response.end(JSON.stringify(value));
      });
  };
  const server: Server = certificate ? createSecureServer(certificate, respond) : createServer(respond);
  const sockets = new WebSocketServer({ server, path: coreSocket.path, handleProtocols: () => coreSocket.protocol });
  sockets.on("connection", (socket, { headers }) => {
    if (headers.authorization !== `Bearer ${token}`) return socket.close(1008);
    events.serve(socket);
  });
  await new Promise<void>((resolve, reject) => server.once("error", reject).listen(port, "127.0.0.1", resolve));

  return {
    url: `http${certificate ? "s" : ""}://127.0.0.1:${(server.address() as AddressInfo).port}`,
    token,
    coreId,
    /** As somebody who works at the Core itself. */
    page,
    /** Every line breaks without a word. */
    breakLines: () => sockets.clients.forEach((socket) => socket.terminate()),
    async close(): Promise<void> {
      sockets.clients.forEach((socket) => socket.terminate());
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
      const ended = new Promise<void>((resolve) => desktop.application.onEnded(resolve));
      desktop.application.quit();
      await ended;
    },
  };
}

const ask = (page: MemoryPage, name: RequestName, args: readonly unknown[]) =>
  (page.call as (name: RequestName, ...args: readonly unknown[]) => Promise<unknown>)(name, ...args);

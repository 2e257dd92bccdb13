/** An HTTP server on this machine: for stand-ins of services, and for sites that a test makes up. */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { AddressInfo, Socket } from "node:net";

interface LoopbackServer {
  /** "127.0.0.1:port" */
  readonly host: string;
  /** Without "/" at its end. */
  readonly url: string;
  /** For connections that become something else, such as WebSockets. */
  readonly server: Server;
  /** Whoever is still connected is cut off. */
  close(): Promise<void>;
}

interface LoopbackOptions {
  /** A free one when absent. */
  port?: number;
  /** Key and certificate in PEM. Then it speaks HTTPS. */
  identity?: { key: string; cert: string };
  /** What a client reads whose request could not be answered. */
  explain?(error: unknown): object;
}

export async function startLoopbackServer(
  answer: (request: IncomingMessage, response: ServerResponse) => unknown,
  { port = 0, identity, explain = (error) => ({ error: String(error) }) }: LoopbackOptions = {},
): Promise<LoopbackServer> {
  const server = identity ? createSecureServer(identity) : createServer();
  // Else it can close a connection just when somebody asks on it again.
  server.keepAliveTimeout = 0;
  const sockets = new Set<Socket>();
  server.on("connection", (socket: Socket) => {
    sockets.add(socket);
    socket.once("close", () => sockets.delete(socket));
  });
  server.on("request", (request, response) => {
    (async () => answer(request, response))().catch((error: unknown) => {
      if (response.headersSent) response.destroy();
      else sendJson(response, 400, explain(error));
    });
  });
  await new Promise<void>((resolve, reject) => server.once("error", reject).listen(port, "127.0.0.1", resolve));
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    host,
    url: `${identity ? "https" : "http"}://${host}`,
    server,
    async close() {
      const closed = new Promise((resolve) => server.close(resolve));
      for (const socket of sockets) socket.destroy();
      await closed;
    },
  };
}

/**
 * A port that nobody has. It lies below those that outgoing connections take, which keep them for a minute afterwards.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = 20_000 + Math.floor(Math.random() * 12_000);
    const server = await startLoopbackServer(() => {}, { port }).catch(() => undefined);
    if (!server) continue;
    await server.close();
    return port;
  }
}

export function sendJson(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));
}

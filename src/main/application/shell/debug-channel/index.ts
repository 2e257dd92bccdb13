/**
 * A way into a development build for a developer's own scripts: HTTP on this machine's loopback only, with a new token
 * at every start. Port and token stand in a file that only the user can read.
 */
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { createStrangers, isSameSecret } from "@riziro/desktop/network";
import { atomicWriteFile } from "@riziro/storage/files";
import { messageOf } from "@riziro/shared";

/** Answers by method and path, for example "GET /health". What one throws is the text of a refusal. */
export type DebugRoutes = Record<string, (request: IncomingMessage) => object | Promise<object>>;

interface DebugChannelPorts {
  configDir: string;
  /** What features offer beside `/health`. */
  routes?: DebugRoutes;
}

export interface DebugChannel {
  close(): void;
}

/** Never fails: a host without the channel works as well. */
export async function startDebugChannel({ configDir, routes }: DebugChannelPorts): Promise<DebugChannel> {
  const token = randomBytes(24).toString("hex");
  const allRoutes: DebugRoutes = { ...routes, "GET /health": () => ({ pid: process.pid, packaged: false }) };
  const strangers = createStrangers();
  const server = createServer((request, response) => void answer(request, response));
  server.on("connection", strangers.arrive);

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!isSameSecret(String(request.headers["x-riziro-debug-token"]), token)) {
      return send(response, 401, { ok: false, error: "token 无效" });
    }
    strangers.trust(request.socket);
    const route = allRoutes[`${request.method} ${request.url?.split("?")[0]}`];
    if (!route) return send(response, 404, { ok: false, error: "未知路径" });
    try {
      send(response, 200, { ok: true, ...(await route(request)) });
    } catch (error) {
      const message = messageOf(error);
      console.error("[Debug Channel] 请求失败:", message);
      send(response, 400, { ok: false, error: message });
    }
  }

  server.on("error", (error) => console.error("[Debug Channel] 启动失败:", error.message));
  // The system chooses the port, so that several development builds can run side by side.
  const listening = once(server.listen(0, "127.0.0.1"), "listening");
  await listening.then(publish, () => {});

  async function publish(): Promise<void> {
    const { port } = server.address() as AddressInfo;
    const path = join(configDir, "debug-channel.json");
    try {
      await atomicWriteFile(path, JSON.stringify({ port, token, startedAt: Date.now(), pid: process.pid }));
    } catch (error) {
      console.error("[Debug Channel] 写入 token 文件失败:", (error as Error).message);
    }
    console.info(`[Debug Channel] 已监听 http://127.0.0.1:${port}（token 见 ${path}）`);
  }

  return {
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

function send(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { "content-type": "application/json; charset=utf-8" }).end(JSON.stringify(body));
}

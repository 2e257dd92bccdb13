/** The service's door: HTTP on this machine's loopback, for paired programs and for no page. */
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { createStrangers } from "@riziro/desktop/network";
import { diskReason, errorCode } from "@riziro/storage/files";
import type { Caller } from "../protocol/capabilities";
import { ProtocolError } from "../protocol/protocol-error";
import { assertNoPage, findPairedCaller, readJsonBody } from "./requests";
import { createRoutes, type RoutePorts } from "./routes";

interface ServerPorts extends RoutePorts {
  authenticate(token: string): Caller | undefined;
  port: number;
}

interface TaskServer {
  address: string;
  close(): Promise<void>;
}

const HOST = "127.0.0.1";
/** For a whole request, its body included. */
const SLOWEST_REQUEST_MS = 30_000;
const MOST_CONNECTIONS = 256;
/** Whoever still sends a body that nobody wants has this long to read why. */
const LAST_WORDS_MS = 500;

/**
 * Resolves once the port is listening. Each request passes the page check, then the token check,
 * then the route; whatever throws on the way becomes one JSON refusal.
 */
export async function startTaskServer({ port, authenticate, ...ports }: ServerPorts): Promise<TaskServer> {
  const route = createRoutes(ports);
  const strangers = createStrangers();

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Stays null until a body has been parsed, so earlier refusals carry null and later ones the
    // client's own id.
    let requestId: unknown = null;
    try {
      assertNoPage(request);
      const { method = "", url = "/" } = request;
      const [path = "", query] = url.split("?", 2);
      // Answered without a token, but after the page check.
      if (method === "GET" && path === "/v1/health") return send(response, 200, { ok: true, time: Date.now() });
      const findCaller = () => findPairedCaller(request, authenticate);
      // Looks the token up anew at each call, so a route that has waited sees a revoked pairing or
      // changed grants.
      const callerNow = () => {
        const caller = findCaller();
        if (!caller) throw new ProtocolError("CALLER_NOT_PAIRED", "未配对或配对已撤销：请先完成本地配对");
        return caller;
      };
      // Called only for its refusal: without a valid token neither the next line nor a route is
      // reached.
      callerNow();
      strangers.trust(request.socket);
      const answered = await route({
        method,
        path,
        response,
        query: new URLSearchParams(query),
        callerNow,
        isStillAllowed: () => findCaller() !== undefined,
        async readBody() {
          const body = await readJsonBody(request);
          requestId = body.requestId ?? null;
          return body;
        },
      });
      // A stream returns undefined because it writes to the response itself.
      if (answered) send(response, answered.status ?? 200, { ok: true, requestId, payload: answered.payload });
    } catch (error) {
      const { status, shape } = refusalOf(error);
      // Once headers are out, the status can't change any more; breaking the connection is the
      // only sign of failure left.
      if (response.headersSent) response.destroy();
      else send(response, status, { ok: false, requestId, error: shape });
      // A request whose body has fully arrived is left alone, so its connection can serve the next
      // one.
      setTimeout(() => request.complete || request.destroy(), LAST_WORDS_MS).unref();
    }
  }

  // Late requests are looked for every 5 seconds, so one may last about 35 seconds before it is
  // cut off.
  const server = createServer({ requestTimeout: SLOWEST_REQUEST_MS, connectionsCheckingInterval: 5_000 });
  server.maxConnections = MOST_CONNECTIONS;
  server.on("connection", strangers.arrive);
  server.on("request", (request, response) => void answer(request, response));
  // Rejects if listening fails, such as for a port in use, and the caller learns why. The lasting
  // error listener comes only afterwards; without it, a later error event would be thrown.
  await once(server.listen(port, HOST), "listening");
  // Such as too many open files: the next request may find room again.
  server.on("error", (error) => console.error("[DozerOdedid] 连接失败:", diskReason(error)));
  // Read back from the server, because port 0 lets the system choose one.
  const { port: bound } = server.address() as AddressInfo;
  return {
    address: `${HOST}:${bound}`,
    async close() {
      // Waiting begins before closing, so the event can't be missed. `close` alone would wait for
      // open event streams, hence the cut of all connections.
      const closed = once(server, "close");
      server.close();
      server.closeAllConnections();
      await closed;
    },
  };
}

/**
 * A `ProtocolError` brings its own status and shape. Anything else is logged in full, and the
 * client gets a 500.
 */
function refusalOf(error: unknown): { status: number; shape: object } {
  if (error instanceof ProtocolError) return { status: error.status, shape: error.toShape() };
  console.error("[DozerOdedid] 请求处理失败:", error);
  // An error with a code counts as one of the disk: its reason is told and a retry is offered.
  // Others get only a general message.
  const isOfDisk = errorCode(error) !== undefined;
  const message = isOfDisk ? `任务没能保存：${diskReason(error)}` : "内部错误";
  return { status: 500, shape: { code: "INTERNAL_ERROR", message, retryable: isOfDisk } };
}

function send(response: ServerResponse, status: number, body: object): void {
  response
    .writeHead(status, { "content-type": "application/json; charset=utf-8", "cache-control": "no-store" })
    .end(JSON.stringify(body));
}

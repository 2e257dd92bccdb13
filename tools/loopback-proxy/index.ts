/**
 * A proxy on this machine that notes whom it was asked to reach: HTTP's way, and SOCKS 5 for what begins like it. It
 * finds every name below ".test" on this machine, whose own names no client would ask a proxy for.
 */
import { createServer as createHttpServer, request as httpRequest, type IncomingMessage } from "node:http";
import { connect, createServer, type AddressInfo, type Socket } from "node:net";
import type { Duplex } from "node:stream";

export interface LoopbackProxy {
  /** "127.0.0.1:port", to be put behind "http://" or "socks5://". */
  readonly address: string;
  /** Host and port of every request that came here. */
  readonly targets: readonly string[];
  close(): void;
}

interface ProxyOptions {
  /** The proxy turns away who does not bring this ("name:password"); SOCKS clients need none. */
  login?: string;
  /** Host and port where every tunnel ends, whatever was asked for. */
  tunnelsTo?: string;
  /** As many companies' proxies do for what is not encrypted. */
  refusesTunnels?: boolean;
}

/** The address of a server here as one that is elsewhere. */
export const asElsewhere = (url: string) => url.replace("127.0.0.1", "elsewhere.test");
const asHere = (url: string) =>
  url.replace(/^(http:\/\/)[\w.-]+\.test(?=[:/]|$)/, (_, scheme: string) => `${scheme}127.0.0.1`);

export async function startLoopbackProxy({
  login,
  tunnelsTo,
  refusesTunnels,
}: ProxyOptions = {}): Promise<LoopbackProxy> {
  const targets: string[] = [];
  const sockets = new Set<Socket>();
  const expected = login && `Basic ${Buffer.from(login).toString("base64")}`;
  const isWelcome = ({ headers }: IncomingMessage) => !expected || headers["proxy-authorization"] === expected;

  const http = createHttpServer((request, response) => {
    if (!isWelcome(request)) return response.writeHead(407).end();
    const target = new URL(request.url ?? "");
    targets.push(target.host);
    const { "proxy-authorization": _, ...headers } = request.headers;
    const onward = httpRequest(new URL(asHere(target.href)), { method: request.method ?? "GET", headers }, (answer) => {
      answer.pipe(response.writeHead(answer.statusCode ?? 502, answer.headers));
    });
    onward.on("error", () => response.destroy());
    response.on("close", () => onward.destroy());
    request.pipe(onward);
  });
  http.on("connect", (request, socket: Duplex) => {
    if (!isWelcome(request)) return socket.end("HTTP/1.1 407 Proxy Authentication Required\r\n\r\n");
    if (refusesTunnels) return socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
    joinTo(request.url ?? "", socket, "HTTP/1.1 200 OK\r\n\r\n");
  });

  function joinTo(target: string, socket: Duplex, greeting: string | Buffer): void {
    targets.push(target);
    const { hostname, port } = new URL(asHere(`http://${tunnelsTo ?? target}`));
    const onward = connect(Number(port || 80), hostname, () => socket.write(greeting));
    onward.pipe(socket).pipe(onward);
    for (const end of [onward, socket]) end.on("error", () => [onward, socket].forEach((one) => one.destroy()));
  }

  function serveSocks(socket: Socket): void {
    socket.write(Buffer.of(5, 0)); // no login
    socket.once("data", (command) => {
      const [nameLength = 0] = command.subarray(4);
      const isName = command[3] === 3;
      const host = isName ? command.toString("latin1", 5, 5 + nameLength) : command.subarray(4, 8).join(".");
      const port = command.readUInt16BE(isName ? 5 + nameLength : 8);
      joinTo(`${host}:${port}`, socket, Buffer.of(5, 0, 0, 1, 0, 0, 0, 0, 0, 0));
    });
  }

  const server = createServer((socket) => {
    sockets.add(socket);
    socket.on("error", () => {}).on("close", () => sockets.delete(socket));
    socket.once("data", (first) => {
      if (first[0] === 5) return serveSocks(socket);
      socket.pause();
      socket.unshift(first);
      http.emit("connection", socket);
      process.nextTick(() => socket.resume());
    });
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));

  return {
    address: `127.0.0.1:${(server.address() as AddressInfo).port}`,
    targets,
    close() {
      server.close();
      for (const socket of sockets) socket.destroy();
    },
  };
}

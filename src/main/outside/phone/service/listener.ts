/**
 * One port for phones at home and for those far away: who begins with a TLS handshake is shown our key, and then all
 * speak with the same server.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { createServer as createDoor, type AddressInfo, type Socket } from "node:net";
import type { Duplex } from "node:stream";
import { createSecureContext, TLSSocket, type SecureContext } from "node:tls";
import { createStrangers } from "@riziro/desktop/network";
import { diskReason } from "@riziro/storage/files";
import { WebSocketServer, type WebSocket } from "ws";
import { PHONE_PROTOCOL } from "@riziro/shared/phone";
import type { TlsIdentity } from "../certificates/tls-identity";
import { createVisitorLog, type VisitorLog } from "./visitor-log";

/** On which way somebody has come. */
type Road = "lan" | "public" | "tunnel";

export interface Visitor {
  socket: WebSocket;
  address: string;
  road: Road;
  isOurs: boolean;
  /** The visitor has proven itself, and may stay. */
  trust(): void;
  /** For what a stranger does. */
  note: VisitorLog;
}

interface ListenerPorts {
  host: string;
  port: number;
  onVisitor(visitor: Visitor): void;
}

export type Listener = Awaited<ReturnType<typeof listen>>;

const TLS_HANDSHAKE = 0x16;
const MOST_FRAME_BYTES = 256 * 1024;
const MOST_CONNECTIONS = 512;

/** Rejects with the system's own error when the port cannot be had. */
export async function listen({ host, port, onVisitor }: ListenerPorts) {
  const strangers = createStrangers();
  const note = createVisitorLog();
  /** By the stream that the server reads. */
  const ways = new WeakMap<Duplex, Way>();
  let publicKey: ShownKey | undefined;
  let second: { host: string; door: Door } | undefined;

  const server = createServer({ requestTimeout: 10_000, connectionsCheckingInterval: 5000 }, answer);
  const [takeStream] = server.listeners("connection") as [(stream: Duplex) => void];
  const sockets = new WebSocketServer({
    noServer: true,
    maxPayload: MOST_FRAME_BYTES,
    // A growing answer says again what it said before, which packs to nearly nothing.
    perMessageDeflate: true,
    handleProtocols: (offered) => offered.has(PHONE_PROTOCOL) && PHONE_PROTOCOL,
  });

  function take(stream: Duplex, way: Way): void {
    ways.set(stream, way);
    takeStream.call(server, stream);
  }
  function receive(socket: Socket, isOnlySecure = false): void {
    strangers.arrive(socket, peerOf(socket));
    socket.on("error", () => socket.destroy());
    socket.once("data", (first) => {
      strangers.comesFurther(socket);
      socket.pause();
      socket.unshift(first);
      if (first[0] === TLS_HANDSHAKE && publicKey) takeSecure({ road: "public", socket, strangers }, publicKey);
      else if (first[0] === TLS_HANDSHAKE || isOnlySecure) socket.destroy();
      else {
        take(socket, { road: "lan", socket, strangers });
        socket.resume();
      }
    });
  }
  function takeSecure(way: Way, { context }: ShownKey): void {
    const { socket } = way;
    const stream = new TLSSocket(socket, { isServer: true, secureContext: context });
    stream.on("error", ({ message }) => {
      note(`[Remote] 公网 TLS 握手失败: ${message} | peer=${peerOf(socket)}`);
      socket.destroy();
    });
    stream.once("secure", () => {
      way.strangers.comesFurther(socket);
      take(stream, way);
    });
  }

  function answer({ url = "/", socket }: IncomingMessage, response: ServerResponse): void {
    const isPlain = ways.get(socket)?.road === "lan";
    if (!isPlain) return void response.writeHead(404).end();
    if (url.split("?")[0] === "/health") {
      return void response.writeHead(200, { "content-type": "application/json" }).end('{"ok":true}');
    }
    response.writeHead(404, { "content-type": "text/plain; charset=utf-8" }).end("Not Found");
  }

  server.on("upgrade", (request, stream: Duplex, head) => {
    const way = ways.get(stream);
    const [path] = (request.url ?? "").split("?");
    if (way && way.road !== "lan") {
      const protocol = request.headers["sec-websocket-protocol"] ?? "(legacy)";
      note(`[Remote] 公网 TLS 升级请求: ${path?.slice(0, 100)} | protocol=${protocol.slice(0, 100)}`);
    }
    if (!way || path !== "/ws") return void stream.destroy();
    way.strangers.comesFurther(way.socket);
    sockets.handleUpgrade(request, stream, head, (socket) =>
      onVisitor({
        socket,
        address: peerOf(way.socket),
        road: way.road,
        isOurs: socket.protocol === PHONE_PROTOCOL,
        trust: () => way.strangers.trust(way.socket),
        note,
      }),
    );
  });
  server.removeAllListeners("connection").on("connection", (socket: Socket) => receive(socket));
  server.maxConnections = MOST_CONNECTIONS;
  await once(server.listen(port, host), "listening");
  server.on("error", (error) => console.error("[Remote] 连接失败:", diskReason(error)));

  return {
    port: addressOf(server).port,
    /** What phones from elsewhere are shown. Without an identity they are turned away. */
    show(identity: TlsIdentity | undefined): void {
      if (publicKey?.cert !== identity?.cert) publicKey = identity && shownKey(identity);
    },
    /** Where the tunnel leads to: whoever comes out of it is shown this key. Its strangers are kept apart from the others. */
    openEnd(identity: TlsIdentity): Promise<Door> {
      const key = shownKey(identity);
      const ofTunnel = createStrangers();
      return openDoor(0, "127.0.0.1", (socket) => {
        ofTunnel.arrive(socket);
        takeSecure({ road: "tunnel", socket, strangers: ofTunnel }, key);
      });
    },
    /** The same port at another address of this machine, only for phones from elsewhere. */
    async listenAlso(other: string | undefined): Promise<void> {
      if (other === second?.host) return;
      second?.door.close();
      second = undefined;
      if (!other) return;
      const door = await openDoor(addressOf(server).port, other, (socket) => receive(socket, true));
      second = { host: other, door };
    },
    async close(): Promise<void> {
      const closed = once(server, "close");
      server.close();
      second?.door.close();
      sockets.close();
      strangers.dismissAll();
      server.closeAllConnections();
      await closed;
    },
  };
}

interface Way {
  road: Road;
  /** The connection that carries the stream. */
  socket: Socket;
  /** Among whom it counts until it has proven itself. */
  strangers: ReturnType<typeof createStrangers>;
}

interface Door {
  port: number;
  /** Whoever came in by it has to leave. */
  close(): void;
}

async function openDoor(port: number, host: string, receive: (socket: Socket) => void): Promise<Door> {
  const arrived = new Set<Socket>();
  const door = createDoor((socket) => {
    arrived.add(socket);
    socket.once("close", () => arrived.delete(socket));
    receive(socket);
  });
  door.maxConnections = MOST_CONNECTIONS;
  await once(door.listen({ port, host, ipv6Only: true }), "listening");
  // Such as too many open files: the next one may find room again.
  door.on("error", (error) => console.error("[Remote] 连接失败:", diskReason(error)));
  return {
    port: addressOf(door).port,
    close() {
      door.close();
      for (const socket of arrived) socket.destroy();
    },
  };
}

interface ShownKey {
  cert: string;
  context: SecureContext;
}

const shownKey = ({ cert, key }: TlsIdentity): ShownKey => ({
  cert,
  context: createSecureContext({ cert, key, minVersion: "TLSv1.2" }),
});

const addressOf = (server: { address(): unknown }) => server.address() as AddressInfo;
const peerOf = ({ remoteAddress = "?" }: Socket) => remoteAddress.replace(/^::ffff:/, "");

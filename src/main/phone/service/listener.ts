/**
 * One port for phones at home and for those far away: who begins with a TLS handshake is shown our key, and then all
 * speak with the same server.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { createServer as createEnd, type AddressInfo, type Socket } from "node:net";
import type { Duplex } from "node:stream";
import { createSecureContext, TLSSocket, type SecureContext } from "node:tls";
import { createStrangers } from "@riziro/desktop/network";
import { diskReason } from "@riziro/session-store/files";
import { WebSocketServer, type WebSocket } from "ws";
import { PHONE_PROTOCOL } from "@riziro/shared/phone";
import type { TlsIdentity } from "../certificates/tls-identity";

/** On which way somebody has come. */
export type Road = "lan" | "public" | "tunnel";

export interface Visitor {
  socket: WebSocket;
  address: string;
  road: Road;
  isOurs: boolean;
  /** It has proven itself, and may stay. */
  trust(): void;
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
  /** By the stream that the server reads: the road, and the connection that carries it. */
  const ways = new WeakMap<Duplex, { road: Road; socket: Socket }>();
  let publicKey: ShownKey | undefined;

  const server = createServer({ requestTimeout: 10_000, connectionsCheckingInterval: 5000 }, answer);
  const [takeStream] = server.listeners("connection") as [(stream: Duplex) => void];
  const sockets = new WebSocketServer({
    noServer: true,
    maxPayload: MOST_FRAME_BYTES,
    handleProtocols: (offered) => offered.has(PHONE_PROTOCOL) && PHONE_PROTOCOL,
  });

  function take(stream: Duplex, road: Road, socket: Socket): void {
    ways.set(stream, { road, socket });
    takeStream.call(server, stream);
  }
  function receive(socket: Socket): void {
    strangers.arrive(socket);
    socket.on("error", () => socket.destroy());
    socket.once("data", (first) => {
      socket.pause();
      socket.unshift(first);
      if (first[0] !== TLS_HANDSHAKE) {
        take(socket, "lan", socket);
        socket.resume();
      } else if (publicKey) takeSecure(socket, "public", publicKey);
      else socket.destroy();
    });
  }
  function takeSecure(socket: Socket, road: Road, { context }: ShownKey): void {
    const stream = new TLSSocket(socket, { isServer: true, secureContext: context });
    stream.on("error", ({ message }) => {
      console.warn(`[Remote] 公网 TLS 连接失败: ${message} | peer=${peerOf(socket)}`);
      socket.destroy();
    });
    stream.once("secure", () => take(stream, road, socket));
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
    if (!way || request.url?.split("?")[0] !== "/ws") return void stream.destroy();
    sockets.handleUpgrade(request, stream, head, (socket) =>
      onVisitor({
        socket,
        address: peerOf(way.socket),
        road: way.road,
        isOurs: socket.protocol === PHONE_PROTOCOL,
        trust: () => strangers.trust(way.socket),
      }),
    );
  });
  server.removeAllListeners("connection").on("connection", receive);
  server.maxConnections = MOST_CONNECTIONS;
  await once(server.listen(port, host), "listening");
  // Such as too many open files: the next one may find room again.
  server.on("error", (error) => console.error("[Remote] 连接失败:", diskReason(error)));

  return {
    port: (server.address() as AddressInfo).port,
    /** What phones from elsewhere are shown. Without an identity they are turned away. */
    show(identity: TlsIdentity | undefined): void {
      if (publicKey?.cert !== identity?.cert) publicKey = identity && shownKey(identity);
    },
    /** Where the tunnel leads to: whoever comes out of it is shown this key. */
    async openEnd(identity: TlsIdentity): Promise<{ port: number; close(): void }> {
      const key = shownKey(identity);
      const arrived = new Set<Socket>();
      const end = createEnd((socket) => {
        arrived.add(socket);
        socket.once("close", () => arrived.delete(socket));
        strangers.arrive(socket);
        takeSecure(socket, "tunnel", key);
      });
      end.maxConnections = MOST_CONNECTIONS;
      await once(end.listen(0, "127.0.0.1"), "listening");
      end.on("error", (error) => console.error("[Remote] 隧道连接失败:", diskReason(error)));
      return {
        port: (end.address() as AddressInfo).port,
        close() {
          end.close();
          for (const socket of arrived) socket.destroy();
        },
      };
    },
    async close(): Promise<void> {
      const closed = once(server, "close");
      server.close();
      sockets.close();
      strangers.dismissAll();
      server.closeAllConnections();
      await closed;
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

const peerOf = ({ remoteAddress = "?" }: Socket) => remoteAddress.replace(/^::ffff:/, "");

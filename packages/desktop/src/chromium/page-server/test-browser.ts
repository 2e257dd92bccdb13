/** Speaks to a page server as a browser does, or as somebody else would. Only for tests. */
import { once } from "node:events";
import { connect, type Socket } from "node:net";
import { text } from "node:stream/consumers";
import {
  createFrameReader,
  lineProtocol,
  parcelMarks,
  parcelPath,
  toMessages,
  type FrameFromHost,
  type FrameFromPage,
} from "@riziro/shared/wire";
import { WebSocket } from "ws";
import type { PageLine, PageServer } from "./contract";

/**
 * Reads the ticket out of the JSON in the admission script, as the page would receive it.
 */
export const ticketOf = (line: PageLine) => /"ticket":"(\w+)"/.exec(line.admissionScript)![1]!;
export const cookieOf = ({ cookies: [cookie] }: PageServer) => `${cookie!.name}=${cookie!.value}`;

function openSocket(server: PageServer): Socket {
  const [host, port] = server.proxyAddress.split(":");
  return connect(Number(port), host);
}

/** Sends a request exactly as written. */
export async function ask(
  server: PageServer,
  requestLine: string,
  headers: Record<string, string>,
  body = "",
): Promise<{ status: number; headers: string; body: string }> {
  const socket = openSocket(server);
  const lines = Object.entries({ ...headers, connection: "close" }).map(([name, value]) => `${name}: ${value}\r\n`);
  // The length counts bytes, not characters: "é" counts as 2. With "connection: close" the server
  // ends the socket after its answer, which is what text waits for below.
  socket.end(`${requestLine} HTTP/1.1\r\n${lines.join("")}content-length: ${Buffer.byteLength(body)}\r\n\r\n${body}`);
  // Only the first blank line ends the head; later ones belong to the body and are put back.
  const [head = "", ...rest] = (await text(socket)).split("\r\n\r\n");
  return { status: Number(head.split(" ")[1]), headers: head.toLowerCase(), body: rest.join("\r\n\r\n") };
}

/** A WebSocket through the proxy's tunnel. */
export async function openLine(server: PageServer, path: string, headers: Record<string, string>, ticket: string) {
  const socket = openSocket(server);
  socket.write("CONNECT app.localhost:80 HTTP/1.1\r\nhost: app.localhost:80\r\n\r\n");
  // The proxy's reply has to be consumed before the WebSocket gets the socket, or it would be read
  // as the answer to the handshake.
  await once(socket, "data");
  const webSocket = new WebSocket(`ws://app.localhost${path}`, [lineProtocol, ticket], {
    headers,
    createConnection: () => socket,
    perMessageDeflate: false,
  });
  const frames: FrameFromHost[] = [];
  /** Addresses of what the host would rather have fetched. */
  const parcels: string[] = [];
  // Collecting starts before the socket is open, so frames that the host sends right after
  // connecting are not missed.
  const read = createFrameReader<FrameFromHost>((frame) => frames.push(frame));
  webSocket.on("message", (data: Buffer, isBinary) => {
    if (isBinary) read(new Uint8Array(data));
    else if (data.toString().startsWith(parcelMarks.text)) parcels.push(`${parcelPath}${data.toString().slice(1)}`);
    else read(data.toString());
  });
  await once(webSocket, "open");
  return {
    frames,
    parcels,
    send: (frame: FrameFromPage) => toMessages(frame).forEach((message) => webSocket.send(message)),
    async close() {
      webSocket.close();
      await once(webSocket, "close");
    },
  };
}

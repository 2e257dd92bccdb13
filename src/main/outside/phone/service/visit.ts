/** The conversation with one phone: it proves itself with its first frame, and then hears events and sends commands. */
import { isRecord, parseJson } from "@riziro/shared";
import type { PairingAuditKind } from "@riziro/shared/messages";
import {
  PHONE_PROTOCOL_VERSION,
  type ConnectionProfile,
  type DesktopFrame,
  type PairedPhone,
} from "@riziro/shared/phone";
import type { RawData, WebSocket } from "ws";
import type { Commands } from "../commands";
import { createConversation } from "../conversation";
import type { EventFeed } from "../events";
import type { Visitor } from "./listener";

export interface Visits {
  deviceId(): string;
  profile(): ConnectionProfile;
  record(kind: PairingAuditKind, peer: string): void;
  /** Throws when the code does not count. `isSharedAddress`: others may be behind the same peer. */
  pair(code: string, name: unknown, peer: string, isSharedAddress: boolean): PairedPhone;
  /** Who the credential belongs to; undefined when it belongs to nobody, or to nobody any more. */
  identify(credential: string): string | undefined;
  events: EventFeed;
  commands: Commands;
}

/** A phone that has proven itself. */
export interface Guest {
  /** The binding's id, or `CONNECTED_BY_HAND`. */
  identity: string;
  lastHeardAt: number;
  send(frame: DesktopFrame | string): void;
  dismiss(code: number, reason: string): void;
}

const AUTHENTICATION_MS = 8000;
const MOST_FIRST_CHARACTERS = 8192;
/** Who reads so slowly is cut off, and comes back with the number of the last event that arrived. */
const MOST_UNREAD_BYTES = 16 * 1024 * 1024;
const LEAST_PACKED_CHARACTERS = 1024;

/** `welcome` is told of it once it has proven itself. */
export function receive(visitor: Visitor, visits: Visits, welcome: (guest: Guest) => void): void {
  const { socket, address, road, note } = visitor;
  const peer = `${road} ${address}`;
  const deviceId = visits.deviceId();
  note(`[Remote] 新连接 peer=${address} protocol=${socket.protocol || "(legacy)"} road=${road}`);
  socket.on("error", () => socket.terminate());
  const write = (frame: DesktopFrame) => sendPacked(socket, JSON.stringify(frame));
  // Nothing can be told of who it is.
  if (!visitor.isOurs) return dismiss(socket, 4001, "unauthorized");

  function refuse(reason: string): void {
    clearTimeout(patience);
    visits.record("authentication_rejected", peer);
    dismiss(socket, 4001, reason);
  }
  const patience = setTimeout(refuse, AUTHENTICATION_MS, "authentication timeout").unref();
  socket.once("close", () => clearTimeout(patience));

  socket.once("message", (data) => {
    clearTimeout(patience);
    const text = decodeFrame(data);
    const frame = text.length <= MOST_FIRST_CHARACTERS ? parseJson(text) : undefined;
    if (!isRecord(frame)) return refuse("authentication failed");
    if (frame.deviceId !== deviceId) {
      visits.record("identity_rejected", peer);
      return refuse("authentication failed");
    }
    try {
      if (frame.type === "pair" && typeof frame.pairingCode === "string") {
        // A tunnel whose server has a name of its own ends on this machine too.
        const isSharedAddress = road === "tunnel" || isOfThisMachine(address);
        const paired = visits.pair(frame.pairingCode, frame.deviceName, peer, isSharedAddress);
        write({ kind: "paired", ...paired, profile: visits.profile() });
        return dismiss(socket, 1000, "paired");
      }
      const identity =
        frame.type === "authenticate" && typeof frame.credential === "string"
          ? visits.identify(frame.credential)
          : undefined;
      if (!identity) return refuse("authentication failed");
      visitor.trust();
      converse(socket, identity, visits, welcome);
    } catch (error) {
      note(`[Remote] 配对或鉴权失败 peer=${address}: ${(error as Error).message}`);
      refuse("authentication failed");
    }
  });
  write({ kind: "remote_hello", protocolVersion: PHONE_PROTOCOL_VERSION, deviceId });
}

function converse(socket: WebSocket, identity: string, visits: Visits, welcome: (guest: Guest) => void): void {
  console.info("[Remote] 移动端客户端已鉴权");
  const { events, commands } = visits;
  const guest: Guest = {
    identity,
    lastHeardAt: Date.now(),
    send(frame) {
      if (socket.readyState !== socket.OPEN) return;
      if (socket.bufferedAmount > MOST_UNREAD_BYTES) return socket.terminate();
      sendPacked(socket, typeof frame === "string" ? frame : JSON.stringify(frame));
    },
    dismiss: (code, reason) => dismiss(socket, code, reason),
  };
  const reader = events.connect({
    send: guest.send,
    overflow: () => dismiss(socket, 1013, "replay queue overflow"),
  });

  const hear = createConversation({
    commands,
    phone: identity,
    ...reader,
    send(frame) {
      guest.send(frame);
      return true;
    },
  });
  socket.on("message", (data) => {
    // Messages may still have been on their way when the person sent the phone away.
    if (socket.readyState !== socket.OPEN) return;
    guest.lastHeardAt = Date.now();
    void hear(parseJson(decodeFrame(data)));
  });
  socket.once("close", () => {
    reader.leave();
    console.info("[Remote] 移动端客户端断开");
  });
  welcome(guest);
  const profile = visits.profile();
  const { oldestEventId, latestEventId } = events.span();
  guest.send({
    kind: "hello",
    serverTime: Date.now(),
    serverInstanceId: events.instanceId(),
    oldestAgentEventId: oldestEventId,
    latestAgentEventId: latestEventId,
    protocolVersion: PHONE_PROTOCOL_VERSION,
    deviceId: profile.deviceId,
    profile,
  });
}

/** Short ones are sent sooner than packed. */
const sendPacked = (socket: WebSocket, text: string) =>
  socket.send(text, { compress: text.length >= LEAST_PACKED_CHARACTERS });

const LAST_WORDS_MS = 1000;

/** Who does not close its end is cut off. */
function dismiss(socket: WebSocket, code: number, reason: string): void {
  socket.close(code, reason);
  setTimeout(() => socket.terminate(), LAST_WORDS_MS).unref();
}

const isOfThisMachine = (address: string) => address === "::1" || address.startsWith("127.");

const decodeFrame = (data: RawData): string =>
  (Array.isArray(data) ? Buffer.concat(data) : Buffer.from(data as ArrayBuffer)).toString("utf8");

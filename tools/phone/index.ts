/**
 * A phone, for trials: it knows only what the scanned code says and what is said on the line. It pins the key that the
 * code names, counts the events that it has seen, and takes up the line again where it broke.
 */
import { createHash, X509Certificate } from "node:crypto";
import type { TLSSocket } from "node:tls";
import { WebSocket } from "ws";

const PROTOCOL = "riziro-remote.v1";

export interface ScannedCode {
  v: number;
  d: string;
  h: string;
  p?: string;
  c: string;
  x: number;
  k?: string;
}

interface Frame {
  kind: string;
  [field: string]: unknown;
}

export interface HeardEvent {
  eventId: number;
  sessionId: string;
  payload: { kind: string; event?: { type: string; [field: string]: unknown }; message?: { [field: string]: unknown } };
}

interface Place {
  url: string;
  pin?: string | undefined;
}

export const atHome = ({ h }: ScannedCode): Place => ({ url: `ws://${h}/ws` });
export const fromElsewhere = ({ p, k }: ScannedCode): Place => ({ url: `wss://${p}/ws`, pin: k });

/** Rejects when the line ends before it opens, or when another key is shown than the pinned one. */
async function open({ url, pin }: Place): Promise<{ socket: WebSocket; hear: () => Promise<Frame> }> {
  const socket = new WebSocket(url, PROTOCOL, { rejectUnauthorized: !pin });
  const frames: Frame[] = [];
  const waiting: { resolve(frame: Frame): void; reject(error: Error): void }[] = [];
  let end: Error | undefined;
  socket.on("message", (data: Buffer) => {
    const frame = JSON.parse(data.toString()) as Frame;
    const next = waiting.shift();
    if (next) next.resolve(frame);
    else frames.push(frame);
  });
  socket.on("close", (code, reason) => {
    end = new Error(`${code} ${reason.toString()}`);
    for (const { reject } of waiting.splice(0)) reject(end);
  });
  await new Promise<void>((resolve, reject) => {
    socket.once("upgrade", ({ socket: carrier }) => {
      if (pin && pinOf(carrier as TLSSocket) !== pin) reject(new Error("another key than the pinned one"));
    });
    socket.once("open", resolve);
    socket.once("error", reject);
  }).catch((error: unknown) => {
    socket.terminate();
    throw error;
  });
  return {
    socket,
    hear: () =>
      new Promise((resolve, reject) => {
        const frame = frames.shift();
        if (frame) resolve(frame);
        else if (end) reject(end);
        else waiting.push({ resolve, reject });
      }),
  };
}

function pinOf(carrier: TLSSocket): string {
  const { publicKey } = new X509Certificate(carrier.getPeerCertificate().raw);
  return `sha256/${createHash("sha256")
    .update(publicKey.export({ type: "spki", format: "der" }))
    .digest("base64")}`;
}

interface Pairing {
  deviceId: string;
  credential: string;
  bindingId: string;
}

/** What the camera has read, as text. */
export async function pair(code: ScannedCode, place: Place = atHome(code), deviceName?: string): Promise<Pairing> {
  const { socket, hear } = await open(place);
  const { deviceId } = await hear();
  if (deviceId !== code.d) throw new Error("another desktop than the scanned one");
  socket.send(JSON.stringify({ type: "pair", deviceId, pairingCode: code.c, deviceName }));
  const { credential, bindingId } = await hear();
  return { deviceId: code.d, credential: credential as string, bindingId: bindingId as string };
}

export type Phone = Awaited<ReturnType<typeof connect>>;

export async function connect(
  { deviceId, credential }: Pick<Pairing, "deviceId" | "credential">,
  place: Place,
  onEvent?: (event: HeardEvent) => void,
) {
  const events: HeardEvent[] = [];
  const chats: Frame[] = [];
  const answers = new Map<string, (frame: Frame) => void>();
  let socket: WebSocket;
  let closed: Promise<string>;
  let instanceId: unknown;
  let lastCommand = 0;
  let snapshots = 0;

  async function arrive(): Promise<void> {
    const line = await open(place);
    socket = line.socket;
    await line.hear();
    socket.send(JSON.stringify({ type: "authenticate", deviceId, credential }));
    const hello = await line.hear();
    const cursor = instanceId ? (events.at(-1)?.eventId ?? 0) : null;
    const resume = { type: "resume_agent_events", cursor, serverInstanceId: instanceId ?? hello.serverInstanceId };
    const { promise, resolve } = Promise.withResolvers<string>();
    closed = promise;
    void (async () => {
      for (;;) take(await line.hear());
    })().catch((end: Error) => resolve(end.message));
    if ((await ask(resume)).requiresSnapshot) snapshots += 1;
    instanceId = hello.serverInstanceId;
  }
  function take(frame: Frame): void {
    if (frame.kind === "agent_event") {
      const event = frame as unknown as HeardEvent;
      events.push(event);
      onEvent?.(event);
    }
    if (frame.kind === "chat_event") chats.push(frame);
    const answer = answers.get(String(frame.requestId));
    if (!answer) return;
    answers.delete(String(frame.requestId));
    answer(frame);
  }
  function ask(frame: object): Promise<Frame> {
    const requestId = `c${++lastCommand}`;
    const { promise, resolve } = Promise.withResolvers<Frame>();
    answers.set(requestId, resolve);
    socket.send(JSON.stringify({ ...frame, requestId }));
    return promise;
  }
  await arrive();

  return {
    events,
    /** What windows are told about replies in Chat. */
    chats,
    /** How often the events it had missed were gone. */
    snapshots: () => snapshots,
    /** Gives the answer's data, and throws what the desktop says against it. */
    async command<Answer = Frame>(type: string, fields: object = {}): Promise<Answer> {
      const answer = await ask({ type, ...fields });
      if (answer.ok !== true) throw new Error(String(answer.error));
      return answer as Answer;
    },
    /** The line breaks without a word, and a new one takes over. */
    async breakLine(): Promise<void> {
      socket.terminate();
      await closed;
      await arrive();
    },
    /** Resolves with code and reason when the desktop ends the line. */
    ended: () => closed,
    leave: () => socket.terminate(),
  };
}

/**
 * A streaming speech service on this machine. It understands nothing: as it hears somebody speak, it says more and more of the
 * sentence that it was given.
 */
import { gunzipSync, gzipSync } from "node:zlib";
import { WebSocketServer, type WebSocket } from "ws";
import { startLoopbackServer } from "../testing/loopback-server";

interface SpeechSession {
  readonly request: Record<string, Record<string, unknown>>;
  /** All sound that came. */
  readonly sound: Buffer;
  /** When its first piece came. */
  readonly firstSoundAt: number;
  isEnded: boolean;
}

export interface SpeechServiceOptions {
  token: string;
  /** One sentence for each session, the last one for all that follow. */
  sentences: readonly string[];
  port?: number;
  /**
   * "silent" opens no line, "hurried" closes each at once, "broken" goes away in the middle of a sentence for good, "faulty"
   * reports an error there, and "restless" ends each session in the middle and takes another.
   */
  manner?: "sound" | "silent" | "hurried" | "broken" | "faulty" | "restless";
}

const [REQUEST, AUDIO, ANSWER, ERROR] = [1, 2, 9, 15];
const LAST = 2;
/** A quiet room is below it. */
const SPOKEN = 0.002;

export async function startSpeechService(options: SpeechServiceOptions) {
  const sessions: SpeechSession[] = [];
  const state = { manner: options.manner ?? "sound" };
  const { host, server, close } = await startLoopbackServer(() => {}, { port: options.port ?? 0 });
  const lines = new WebSocketServer({
    server,
    verifyClient({ req: { headers } }, answer) {
      if (state.manner === "silent") return;
      answer(headers["x-api-access-key"] === options.token && Boolean(headers["x-api-connect-id"]), 401);
    },
  });

  lines.on("connection", (line) => {
    if (state.manner === "hurried") return line.close();
    const sentence = options.sentences[Math.min(sessions.length, options.sentences.length - 1)]!;
    const letters = [...sentence];
    const session = { request: {}, sound: Buffer.alloc(0), firstSoundAt: 0, isEnded: false };
    let said = 0;
    sessions.push(session);

    line.on("message", (data: Buffer) => {
      const [type, flags] = [data[1]! >> 4, data[1]! & 15];
      const payload = data.subarray(8, 8 + data.readUInt32BE(4));
      if (type === REQUEST) {
        session.request = JSON.parse(gunzipSync(payload).toString()) as typeof session.request;
        return;
      }
      if (type !== AUDIO) return;
      session.firstSoundAt ||= Date.now();
      session.sound = Buffer.concat([session.sound, payload]);
      if (flags === LAST) {
        session.isEnded = true;
        if (said > 0) say(line, sentence, true);
        return line.close();
      }
      if (loudnessOf(payload) < SPOKEN) return;
      said = Math.min(said + 2, letters.length);
      say(line, letters.slice(0, said).join(""), false);
      if (said < letters.length / 2) return;
      if (state.manner === "faulty") fail(line, 45000081, "packet timeout");
      if (state.manner === "restless") line.close();
      if (state.manner === "broken") {
        state.manner = "silent";
        void close();
      }
    });
  });

  return {
    url: `ws://${host}/speech`,
    sessions: sessions as readonly SpeechSession[],
    become: (manner: NonNullable<SpeechServiceOptions["manner"]>) => void (state.manner = manner),
    close,
  };
}

/** The mean level, between 0 and 1. */
function loudnessOf(sound: Buffer): number {
  let sum = 0;
  for (let place = 0; place + 1 < sound.length; place += 2) sum += Math.abs(sound.readInt16LE(place));
  return sum / (sound.length / 2 || 1) / 32_768;
}

/** With a sequence number, as the service sends its answers. */
function say(line: WebSocket, text: string, isLast: boolean): void {
  const payload = gzipSync(JSON.stringify({ audio_info: { duration: 1 }, result: { text, utterances: [] } }));
  const head = Buffer.alloc(12);
  head.set([0x11, (ANSWER << 4) | (isLast ? 3 : 1), 0x11, 0]);
  head.writeInt32BE(isLast ? -1 : 1, 4);
  head.writeUInt32BE(payload.length, 8);
  line.send(Buffer.concat([head, payload]));
}

function fail(line: WebSocket, code: number, message: string): void {
  const head = Buffer.alloc(12);
  head.set([0x11, ERROR << 4, 0x10, 0]);
  head.writeUInt32BE(code, 4);
  head.writeUInt32BE(Buffer.byteLength(message), 8);
  line.send(Buffer.concat([head, Buffer.from(message)]));
}

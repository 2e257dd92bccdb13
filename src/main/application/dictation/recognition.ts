/** Speech becomes words: one line to the speech service for each session that the dictation page begins. */
import { randomUUID } from "node:crypto";
import type { DesktopWindow } from "@riziro/desktop";
import { SocketRefused, type HttpClient, type LiveSocket, type SocketRequest } from "@riziro/desktop/network";
import { audioFrame, endFrame, readFrame, requestFrame } from "./frames";

export interface SpeechAccess {
  appId: string;
  accessToken: string;
  resourceId: string;
  language: string;
  /** Names and terms that the service would not expect. */
  hotWords: string;
}

interface RecognitionPorts {
  http: Pick<HttpClient, "openSocket">;
  address: string;
  access(): SpeechAccess;
}

/**
 * An entry exists from before the line opens until `end` removes it. `line` is missing while the
 * connection is still being made; in that time `ending` is what can stop the attempt. `timer` is
 * set by `stop`.
 */
interface Session {
  window: DesktopWindow;
  line?: LiveSocket;
  ending: AbortController;
  timer?: NodeJS.Timeout;
}

const TEST_LIMIT_MS = 8_000;
const START_LIMIT_MS = 10_000;
/** Sound must not go into a dead line for long. */
const BEAT_MS = 2_500;
/** How long the service may think about the last words. */
const LAST_WORDS_MS = 10_000;
/** Silence after which a sentence has ended, and sound without which none begins. */
const [END_WINDOW_MS, SHORTEST_SPEECH_MS] = [800, 1_000];

/**
 * `language` and `hotWords` may stay empty: `firstRequest` then leaves them out of the message.
 */
const isComplete = ({ appId, accessToken, resourceId }: SpeechAccess) => Boolean(appId && accessToken && resourceId);

export function createRecognition({ http, address, access }: RecognitionPorts) {
  const sessions = new Map<string, Session>();

  // Shared by `test` and `start`, each with its own limit and message. An expired limit and a
  // refusal with 401 or 403 become messages for the person; other failures pass through unchanged,
  // so a cancelled start keeps its own reason.
  async function open(
    { appId, accessToken, resourceId }: SpeechAccess,
    limit: { ms: number; message: string },
    { signal, hear, lost }: Pick<SocketRequest, "signal" | "hear" | "lost">,
  ): Promise<LiveSocket> {
    // The network library would repeat the token in its complaint.
    if (![appId, accessToken, resourceId].every((value) => /^[\x21-\x7e]+$/.test(value))) {
      throw new Error("APP ID、Access Token 和 Resource ID 只能由英文字母、数字和符号组成，请重新填写");
    }
    // Kept apart from the caller's signal, so that the catch below can tell an expired limit from
    // a cancelled session.
    const timeout = AbortSignal.timeout(limit.ms);
    try {
      return await http.openSocket({
        url: address,
        headers: {
          "X-Api-App-Key": appId,
          "X-Api-Access-Key": accessToken,
          "X-Api-Resource-Id": resourceId,
          "X-Api-Connect-Id": randomUUID(),
        },
        signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
        beatMs: BEAT_MS,
        hear,
        lost,
      });
    } catch (error) {
      if (timeout.aborted) throw new Error(limit.message, { cause: error });
      if (error instanceof SocketRefused && [401, 403].includes(error.status)) {
        const fields = "APP ID、Access Token 和 Resource ID";
        throw new Error(`豆包 ASR 没有接受凭证 (HTTP ${error.status})，请在设置中检查 ${fields}`, { cause: error });
      }
      throw error;
    }
  }

  /** Forgets a session and closes its line. False when it was over already. */
  function end(sessionId: string): boolean {
    const session = sessions.get(sessionId);
    if (!session) return false;
    // The entry goes before the line is closed. Should closing lead to `lost`, that handler finds
    // the session no longer current and sends the page no second state.
    sessions.delete(sessionId);
    clearTimeout(session.timer);
    // Reaches an attempt that is still connecting, when there is no `line` to close yet.
    session.ending.abort(new Error("语音识别已取消"));
    session.line?.close();
    return true;
  }

  function endAll(isMeant: (session: Session) => boolean = () => true): void {
    // Deleting the visited entry from a Map during the loop is well defined, so `end` may be
    // called from here.
    for (const [id, session] of sessions) if (isMeant(session)) end(id);
  }

  return {
    async test(given: SpeechAccess): Promise<{ success: boolean; message: string }> {
      if (!isComplete(given)) return { success: false, message: "请先填写 APP ID、Access Token 和 Resource ID" };
      const limit = { ms: TEST_LIMIT_MS, message: "连接超时，请检查网络或凭证" };
      try {
        // No session is entered and no request frame is sent: success means that the line opened
        // with these credentials, nothing more.
        (await open(given, limit, { hear() {}, lost() {} })).close();
        return { success: true, message: "豆包 ASR 连接成功" };
      } catch (error) {
        const { message } = error as Error;
        return { success: false, message: message === limit.message ? message : `连接失败: ${message}` };
      }
    },

    /** Resolves when the service listens. */
    async start(sessionId: string, window: DesktopWindow): Promise<void> {
      // Read once, so the connection and the first request use the same settings even if they
      // change while connecting.
      const given = access();
      if (!isComplete(given)) throw new Error("请先填写豆包 ASR 凭证");
      // One window hears one person.
      endAll((session) => session.window === window);
      const session: Session = { window, ending: new AbortController() };
      sessions.set(sessionId, session);
      // Compares the object and not just the id. When an id is used again, callbacks of the
      // earlier session become stale instead of acting on the new one.
      const isCurrent = () => sessions.get(sessionId) === session;
      const tell = (status: "connecting" | "recording" | "idle" | "error", message: string) =>
        window.send("voice-dictation:state", { sessionId, status, message });

      function hear(data: string | Uint8Array): void {
        // Frames are binary, so text is ignored, as is whatever arrives after the session has
        // ended.
        if (!isCurrent() || typeof data === "string") return;
        try {
          const heard = readFrame(data);
          if (heard?.kind === "text") {
            window.send("voice-dictation:transcript", { sessionId, text: heard.text, isFinal: heard.isFinal });
          } else if (heard) {
            // The message is no speech, and must not stand in anybody's text.
            end(sessionId);
            // `tell` does not ask whether the session is current, so the message still reaches the
            // page after `end`.
            tell("error", heard.message);
          }
        } catch (error) {
          // Unlike an error that the service reports, a frame that cannot be read leaves the
          // session open for the next one.
          tell("error", `解析 ASR 响应失败: ${(error as Error).message || "未知解析错误"}`);
        }
      }

      tell("connecting", "正在连接豆包 ASR...");
      try {
        const limit = { ms: START_LIMIT_MS, message: "连接豆包 ASR 超时" };
        session.line = await open(given, limit, {
          signal: session.ending.signal,
          hear,
          // The chain speaks only when the line itself was the first to end the session. Both
          // outcomes are "idle"; the message tells a broken line from a regular end.
          lost: (isBroken) =>
            isCurrent() && end(sessionId) && tell("idle", isBroken ? "asr_connection_lost" : "asr_session_ended"),
        });
      } catch (error) {
        // A session that was cancelled or replaced has already been ended, so the page gets no
        // error for it. The caller's promise is rejected either way.
        if (isCurrent()) {
          end(sessionId);
          tell("error", (error as Error).message);
        }
        throw error;
      }
      // A cancel can fall between the opening of the socket and this point. `end` had no `line` to
      // close then, so it is closed here.
      if (!isCurrent()) {
        session.line.close();
        throw new Error("语音识别已取消");
      }
      // No await lies between setting `line` and this send, so `sendAudio` cannot put sound ahead
      // of the request that describes its format.
      session.line.send(requestFrame(firstRequest(given)));
      tell("recording", "正在听写");
    },

    // Sound for an unknown session, or one whose line is not open yet, is dropped and not queued.
    sendAudio: (sessionId: string, sound: Uint8Array) => sessions.get(sessionId)?.line?.send(audioFrame(sound)),

    /** Nothing more will be said. The last words still arrive, and then the service closes the line. */
    stop(sessionId: string): void {
      const session = sessions.get(sessionId);
      if (!session) return;
      session.line?.send(endFrame());
      // A second stop keeps the first deadline. `end` clears the timer if the line closes sooner,
      // and an unreferenced timer does not keep the process alive.
      session.timer ??= setTimeout(() => end(sessionId), LAST_WORDS_MS).unref();
    },

    cancel: (sessionId: string) => void end(sessionId),
    cancelOf: (window: DesktopWindow) => endAll((session) => session.window === window),
    close: () => endAll(),
  };
}

function firstRequest({ language, hotWords }: SpeechAccess): object {
  // An empty piece becomes an empty array, which flatMap removes. "Riziro, 听写；" splits into
  // "Riziro", " 听写" and "", and leaves the words "Riziro" and "听写".
  const words = hotWords.split(/[\n,，、;；]/).flatMap((word) => word.trim() || []);
  // `context` is itself a JSON string inside the JSON message, hence the separate stringify.
  const corpus = { context: JSON.stringify({ hotwords: words.map((word) => ({ word })) }) };
  // Spreading an empty string or `false` adds no fields, so an empty language and an empty word
  // list leave no trace in the message.
  return {
    user: { uid: "riziro-desktop" },
    audio: { format: "pcm", codec: "raw", rate: 16_000, bits: 16, channel: 1, ...(language && { language }) },
    request: {
      model_name: "bigmodel",
      enable_nonstream: true,
      show_utterances: true,
      result_type: "full",
      enable_itn: true,
      enable_punc: true,
      enable_ddc: true,
      end_window_size: END_WINDOW_MS,
      force_to_speech_time: SHORTEST_SPEECH_MS,
      ...(words.length > 0 && { corpus }),
    },
  };
}

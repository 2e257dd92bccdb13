/** One dictation after the other: from the microphone through the host to the text that grows, and to where it belongs. */
import type { DesktopApi, VoiceDictationState } from "@riziro/shared/messages";
import { failureText } from "../../lib/failure-text";
import type { Microphone } from "./microphone";
import { createChunks, toPcm } from "./pcm";
import { emptyTranscript, heardSoFar, withHeard } from "./transcript";

type Host = Pick<
  DesktopApi,
  | "getVoiceDictationSettings"
  | "checkMicrophonePermission"
  | "requestMicrophonePermission"
  | "startVoiceDictation"
  | "sendVoiceDictationAudio"
  | "stopVoiceDictation"
  | "cancelVoiceDictation"
  | "commitVoiceDictation"
  | "hideVoiceDictation"
  | "toggleVoiceDictation"
>;

export interface DictationView {
  /** "done" when the text is where it belongs. */
  status: "idle" | "recording" | "finishing" | "error" | "done";
  message: string;
  text: string;
}

/** How long the service may think, after the person has finished and after each word that still comes. */
const COMMIT_MS = 1_400;
const COMMIT_AFTER_LAST_WORDS_MS = 180;
/** Nothing has come back yet, and the service still has the sound. */
const PATIENCE_MS = 6_000;
/** What the microphone has heard arrives a little later. */
const TAIL_MS = 100;
/** A session that ends sooner than that, and without a word, was never one. */
const SHORT_SESSION_MS = 2_000;
const MOST_SHORT_SESSIONS = 3;
/** Networks change while people speak. */
const RECONNECT_MS = 10_000;
const RECONNECT_PAUSE_MS = 1_000;
/** Who says nothing for so long has forgotten that somebody listens, and pays for it. */
const LONGEST_SILENCE_MS = 3 * 60_000;
/** 30 seconds. */
const MOST_UNHEARD = 150;

export function createDictation(host: Host, microphone: Microphone, show: (view: DictationView) => void) {
  let view: DictationView = { status: "idle", message: "", text: "" };
  let transcript = emptyTranscript;
  let sessionId = "";
  let isOpen = false;
  let isStopping = false;
  let isCapturing = false;
  let openedAt = 0;
  let shortSessions = 0;
  let stoppedAt = 0;
  /** Sound for the next session that opens. */
  let pending: Uint8Array[] = [];
  /** What was sent since the last words came: with a broken line it is lost. */
  let unheard: Uint8Array[] = [];
  let isGoingOn = false;
  let isKnownEnabled = false;
  /** The microphone was heard before: who takes the permission away meanwhile is told by the browser. */
  let isMicrophoneKnown = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let silence: ReturnType<typeof setTimeout> | undefined;
  const chunks = createChunks((chunk) => {
    if (isOpen) sendAudio(chunk);
    else pending.push(chunk);
  });

  function become(changes: Partial<DictationView>): void {
    view = { ...view, ...changes };
    show(view);
  }
  function wait(ms: number, then: () => void): void {
    clearTimeout(timer);
    timer = setTimeout(then, ms);
  }
  const log = (what: string) => (error: unknown) => console.error(`[语音输入] ${what}:`, error);

  function sendAudio(data: Uint8Array): void {
    unheard = [...unheard.slice(1 - MOST_UNHEARD), data];
    host.sendVoiceDictationAudio({ sessionId, data }).catch(log("声音没能发送"));
  }

  function hearWord(): void {
    clearTimeout(silence);
    silence = setTimeout(() => fail("几分钟没有听到说话，听写已停止"), LONGEST_SILENCE_MS);
  }

  function endCapture(): void {
    clearTimeout(silence);
    isCapturing = false;
    microphone.release();
  }

  function endSession(): void {
    clearTimeout(timer);
    endCapture();
    if (sessionId) host.cancelVoiceDictation({ sessionId }).catch(log("会话没能取消"));
    sessionId = "";
    isOpen = false;
  }

  function takeBackUnheard(): void {
    pending = [...unheard, ...pending];
    unheard = [];
  }

  /** What was heard so far stays: the words can still be put where they belong, and the sound be sent once more. */
  function fail(message: string): void {
    endSession();
    takeBackUnheard();
    isMicrophoneKnown = false;
    become({ status: "error", message });
  }

  async function openSession(reconnectUntil = 0): Promise<void> {
    const id = (sessionId = crypto.randomUUID());
    isOpen = false;
    openedAt = Infinity;
    while (!isOpen) {
      try {
        await host.startVoiceDictation({ sessionId: id });
        if (id !== sessionId) return;
        isOpen = true;
      } catch (error) {
        if (id !== sessionId) return;
        if (performance.now() >= reconnectUntil) return fail(failureText(error) || "未知错误");
        become({ message: "连接中断，正在重新连接" });
        await new Promise((resolve) => setTimeout(resolve, RECONNECT_PAUSE_MS));
        if (id !== sessionId) return;
      }
    }
    openedAt = performance.now();
    for (const chunk of pending.splice(0)) sendAudio(chunk);
    if (!isStopping) become({ status: "recording", message: "正在听写" });
    else if (!isCapturing) finish();
  }

  /** The last sound goes out, and the last words may come. */
  function finish(): void {
    chunks.finish();
    host.stopVoiceDictation({ sessionId }).catch(log("会话没能结束"));
    stoppedAt = performance.now();
    wait(COMMIT_MS, () => void commit());
  }

  async function commit(): Promise<void> {
    const isUnanswered = isOpen && transcript.currentSessionId !== sessionId;
    if (isUnanswered && performance.now() - stoppedAt < PATIENCE_MS)
      return wait(COMMIT_AFTER_LAST_WORDS_MS, () => void commit());
    endSession();
    const text = heardSoFar(transcript);
    become({ status: "finishing", message: "正在写入" });
    let result: Partial<DictationView>;
    try {
      const { success, message } = await host.commitVoiceDictation({ text });
      result = { status: success || !text ? "done" : "error", message };
    } catch (error) {
      result = { status: "error", message: failureText(error) };
    }
    // Otherwise the person has closed the window meanwhile, or speaks again.
    if (!sessionId && view.status === "finishing") become(result);
  }

  function hide(): void {
    endSession();
    pending = unheard = [];
    become({ status: "idle", message: "", text: "" });
    host.hideVoiceDictation().catch(log("窗口没能隐藏"));
  }

  /** The person may be somewhere else by now, which the host finds out. */
  async function tryAgain(): Promise<void> {
    isGoingOn = true;
    try {
      await host.hideVoiceDictation();
      await host.toggleVoiceDictation();
    } catch (error) {
      isGoingOn = false;
      become({ message: failureText(error) });
    }
  }

  /** Undefined when the person may speak. */
  async function whyNot(): Promise<string | undefined> {
    const fresh = host.getVoiceDictationSettings().then(({ enabled }) => (isKnownEnabled = enabled === true));
    if (isKnownEnabled) fresh.catch(log("刷新设置失败，继续使用已缓存设置"));
    else if (!(await fresh)) return "请先在设置中启用语音输入";
    if (isKnownEnabled && isMicrophoneKnown) return undefined;
    let { status } = await host.checkMicrophonePermission();
    if (status === "denied") return "麦克风权限已被系统阻止，请在系统设置中允许 Riziro 访问麦克风";
    if (status === "not-determined") ({ status } = await host.requestMicrophonePermission());
    isMicrophoneKnown = status === "granted";
    return isMicrophoneKnown ? undefined : "需要麦克风权限才能使用语音输入";
  }

  // Nobody speaks yet, and then nobody has to wait for these.
  whyNot().catch(log("设置没能读取"));

  return {
    async start(): Promise<void> {
      endSession();
      if (!isGoingOn) {
        transcript = emptyTranscript;
        pending = [];
        chunks.clear();
      }
      isGoingOn = isStopping = false;
      unheard = [];
      shortSessions = 0;
      const turn = (sessionId = crypto.randomUUID());
      become({ status: "recording", message: "请开始说话", text: heardSoFar(transcript) });
      try {
        const why = await whyNot();
        if (turn !== sessionId) return;
        if (why) return fail(why);
        isCapturing = true;
        hearWord();
        const heard = microphone.open(
          (samples, rate) => isCapturing && chunks.add(toPcm(samples, rate)),
          () => fail("麦克风已断开，请重新连接后再试"),
        );
        const opened = openSession();
        await Promise.all([heard, opened]);
      } catch (error) {
        fail(failureText(error));
      }
    },

    /** The key or the button once more: the person has finished, or wants what was heard in spite of an error. */
    stop(): void {
      if (view.status === "error") {
        if (heardSoFar(transcript)) void commit();
        else void tryAgain();
      } else if (view.status === "recording" && !isStopping) {
        isStopping = true;
        become({ status: "finishing", message: "正在整理文字" });
        wait(TAIL_MS, () => {
          endCapture();
          if (isOpen) finish();
        });
      } else if (view.status === "idle") hide();
    },
    /** After an error: speaks on, and what the service has not heard is sent first. */
    tryAgain: () => void tryAgain(),
    hide,

    hearText({ sessionId: id, text, isFinal }: { sessionId: string; text: string; isFinal: boolean }): void {
      if (id !== sessionId) return;
      transcript = withHeard(transcript, id, text);
      unheard = [];
      // Some services repeat what they know while nobody speaks.
      if (isCapturing && heardSoFar(transcript) !== view.text) hearWord();
      become({ text: heardSoFar(transcript) });
      if (isStopping && isOpen && !isCapturing)
        wait(isFinal ? COMMIT_AFTER_LAST_WORDS_MS : COMMIT_MS, () => void commit());
    },

    /** Without a session it is about the window: it goes away now, or nobody is there any more. */
    hearState({ sessionId: id = "", status, message }: VoiceDictationState): void {
      if (id === "" && status === "idle" && view.status === "done") become({ status: "idle", message: "", text: "" });
      if (id === "" && status === "error" && sessionId) fail(message || "未知错误");
      if (id === "" || id !== sessionId) return;
      // A failure before the session is open comes with the answer to its start.
      if (status === "error" && isOpen) return fail(message || "未知错误");
      if (status !== "idle") return;
      isOpen = false;
      const isBroken = message === "asr_connection_lost";
      if (isBroken) takeBackUnheard();
      // After the last words the service closes the line.
      else if (isStopping) return wait(COMMIT_AFTER_LAST_WORDS_MS, () => void commit());
      if (isStopping) {
        clearTimeout(timer);
        endCapture();
      }
      const isShort = performance.now() - openedAt < SHORT_SESSION_MS && transcript.currentSessionId !== id;
      shortSessions = isShort ? shortSessions + 1 : 0;
      if (shortSessions >= MOST_SHORT_SESSIONS) fail("语音识别服务一再中断，请检查凭证和服务额度后再试");
      else void openSession(performance.now() + RECONNECT_MS);
    },

    end: endSession,
  };
}

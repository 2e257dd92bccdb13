/** One dictation after the other: from the microphone through the host to the text that grows, and to where it belongs. */
import type { DesktopApi } from "@riziro/shared/messages";
import { failureText } from "../../lib/failure-text";
import type { Microphone } from "./microphone";
import { createChunks, toPcm } from "./pcm";
import { emptyTranscript, textOf, withHeard } from "./transcript";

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

const COMMIT_MS = 1_400;
const COMMIT_AFTER_LAST_WORDS_MS = 180;
/** Nothing has come back yet, and the service still has the sound. */
const PATIENCE_MS = 6_000;
const DONE_MS = 1_200;
/** A session that ends sooner than that, and without a word, was never one. */
const SHORT_SESSION_MS = 2_000;
const MOST_SHORT_SESSIONS = 3;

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
  let pending: Uint8Array[] = [];
  let isKnownEnabled = false;
  /** It was heard before: who takes the permission away meanwhile is told by the browser. */
  let isMicrophoneKnown = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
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
    host.sendVoiceDictationAudio({ sessionId, data }).catch(log("声音没能发送"));
  }

  function endCapture(): void {
    isCapturing = false;
    microphone.release();
  }

  /** What was heard so far stays, and can still be put where it belongs. */
  function fail(message: string): void {
    clearTimeout(timer);
    endCapture();
    isOpen = isMicrophoneKnown = false;
    pending = [];
    if (sessionId) host.cancelVoiceDictation({ sessionId }).catch(log("会话没能取消"));
    sessionId = "";
    become({ status: "error", message });
  }

  async function openSession(): Promise<void> {
    const id = (sessionId = crypto.randomUUID());
    isOpen = false;
    pending = [];
    openedAt = performance.now();
    try {
      await host.startVoiceDictation({ sessionId: id });
    } catch (error) {
      if (id === sessionId) fail(failureText(error) || "未知错误");
      return;
    }
    if (id !== sessionId) return;
    isOpen = true;
    for (const chunk of pending.splice(0)) sendAudio(chunk);
    if (isStopping) finish();
    else become({ status: "recording", message: "正在听写" });
  }

  /** The last sound goes out, and the last words may come. */
  function finish(): void {
    endCapture();
    chunks.finish();
    host.stopVoiceDictation({ sessionId }).catch(log("会话没能结束"));
    stoppedAt = performance.now();
    wait(COMMIT_MS, () => void commit());
  }

  async function commit(): Promise<void> {
    const text = textOf(transcript);
    if (!text && isOpen && performance.now() - stoppedAt < PATIENCE_MS)
      return wait(COMMIT_AFTER_LAST_WORDS_MS, () => void commit());
    clearTimeout(timer);
    const id = sessionId;
    sessionId = "";
    isOpen = false;
    if (id) host.cancelVoiceDictation({ sessionId: id }).catch(log("会话没能取消"));
    try {
      const { success, message } = await host.commitVoiceDictation({ text });
      if (sessionId || isCapturing) return; // the next one has begun
      become({ status: success || !text ? "done" : "error", message });
      if (view.status === "done") wait(DONE_MS, hide);
    } catch (error) {
      become({ status: "error", message: failureText(error) });
    }
  }

  function hide(): void {
    clearTimeout(timer);
    endCapture();
    const id = sessionId;
    sessionId = "";
    if (id) host.cancelVoiceDictation({ sessionId: id }).catch(log("会话没能取消"));
    become({ status: "idle", message: "", text: "" });
    host.hideVoiceDictation().catch(log("窗口没能隐藏"));
  }

  /** The person may be somewhere else by now, which the host finds out. */
  async function tryAgain(): Promise<void> {
    await host.hideVoiceDictation();
    await host.toggleVoiceDictation();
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
      clearTimeout(timer);
      endCapture();
      transcript = emptyTranscript;
      isOpen = isStopping = false;
      shortSessions = 0;
      pending = [];
      chunks.clear();
      const turn = (sessionId = crypto.randomUUID());
      become({ status: "recording", message: "请开始说话", text: "" });
      try {
        const why = await whyNot();
        if (turn !== sessionId) return;
        if (why) return fail(why);
        isCapturing = true;
        const heard = microphone.open((samples, rate) => isCapturing && chunks.add(toPcm(samples, rate)));
        const opened = openSession();
        await Promise.all([heard, opened]);
      } catch (error) {
        fail(failureText(error));
      }
    },

    /** The key or the button once more: the person has finished, or wants what was heard in spite of an error. */
    stop(): void {
      if (view.status === "error") {
        if (textOf(transcript)) void commit();
        else tryAgain().catch(log("没能重试"));
      } else if (view.status === "recording" && !isStopping) {
        isStopping = true;
        become({ status: "finishing", message: "正在整理文字" });
        if (isOpen) finish();
        else endCapture();
      } else if (view.status === "idle") hide();
    },
    hide,

    hearText({ sessionId: id, text, isFinal }: { sessionId: string; text: string; isFinal: boolean }): void {
      if (id !== sessionId) return;
      transcript = withHeard(transcript, id, text);
      become({ text: textOf(transcript) });
      if (isStopping && isOpen && isFinal) wait(COMMIT_AFTER_LAST_WORDS_MS, () => void commit());
    },

    hearState({ sessionId: id, status, message }: { sessionId: string; status: string; message?: string }): void {
      if (id !== sessionId || status === "connecting") return;
      if (status === "error") return fail(message || "未知错误");
      if (status !== "idle") return;
      isOpen = false;
      // After the last words the service closes the line.
      if (isStopping) return wait(COMMIT_AFTER_LAST_WORDS_MS, () => void commit());
      const isShort = performance.now() - openedAt < SHORT_SESSION_MS && transcript.currentSessionId !== id;
      shortSessions = isShort ? shortSessions + 1 : 0;
      if (shortSessions >= MOST_SHORT_SESSIONS) fail("语音识别服务一再中断，请检查凭证和服务额度后再试");
      else void openSession();
    },

    end(): void {
      clearTimeout(timer);
      endCapture();
      if (sessionId) host.cancelVoiceDictation({ sessionId }).catch(log("会话没能取消"));
    },
  };
}

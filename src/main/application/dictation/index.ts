/**
 * Speaking instead of typing. A small window hears the person and sends the sound through here to the speech service; the
 * words that come back stand in that window while they grow, and at the end where the person was writing.
 */
import { asText } from "@riziro/shared";
import { UnavailableError, type DesktopRuntime, type DesktopWindow } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import type { SettingsStore } from "@riziro/storage/settings";
import type { VoiceCommitResult } from "@riziro/shared/messages";
import type { VoiceDictationSettings, VoiceDictationUpdate } from "@riziro/shared/settings";
import { createRecognition, type SpeechAccess } from "./recognition";
import { createDictationWindow } from "./window";

export const SPEECH_ADDRESS = "wss://openspeech.bytedance.com/api/v3/sauc/bigmodel_async";

/** So long the window says where the text is. */
const DONE_MS = 1_200;
/** The person still has something to do. */
const COPIED_MS = 3_000;

interface DictationPorts {
  desktop: Pick<DesktopRuntime, "windows" | "schemes" | "messages" | "clipboard" | "system">;
  settings: SettingsStore;
  http: Pick<HttpClient, "openSocket">;
  address: string;
  /** The window with the whole application in which the person works now. */
  focusedWindow(): DesktopWindow | undefined;
  mainWindow(): DesktopWindow | undefined;
}

export type Dictation = ReturnType<typeof createDictation>;

/**
 * One dictation at a time. The key, the messages of the page and the timer share the variables
 * below: call sets isUnderWay, start is refused without it, and a finished commit, a hide, a lost
 * page or a failed opening clears it.
 */
export function createDictation(ports: DictationPorts) {
  const { desktop, settings, focusedWindow, mainWindow } = ports;
  // Read anew at each use, so changed settings count at once. Where nothing is stored, enabled is
  // missing too, and dictation is off.
  const stored = (): VoiceDictationSettings => settings.get().voiceDictation ?? { hasAccessToken: false };
  // The token comes apart from the other options, since it is either the stored one or one just
  // typed for a test.
  const accessWith = (given: VoiceDictationUpdate, accessToken: string): SpeechAccess => ({
    appId: trimmedText(given.appId),
    accessToken: accessToken.trim(),
    resourceId: trimmedText(given.resourceId),
    language: trimmedText(given.language),
    hotWords: trimmedText(given.hotWords),
  });

  const recognition = createRecognition({
    http: ports.http,
    address: ports.address,
    // A function, not a value: id and token may change after the recognition was created.
    access: () => accessWith(stored(), settings.voiceDictationToken()),
  });
  // The changes are laid over what is stored, so that saving only { windowPosition } passes the
  // other options along.
  const update = (changes: VoiceDictationUpdate) =>
    settings.update({ voiceDictation: { ...stored(), ...changes } }).voiceDictation!;
  const dictationWindow = createDictationWindow({
    desktop,
    savedPlace: () => stored().windowPosition,
    savePlace: (windowPosition) => void update({ windowPosition }),
    // A page that is gone can send neither commit nor hide. If isUnderWay stayed true, starts
    // would still be let through. It is declared further down, so this must not be called before
    // createDictation has got there.
    onPageGone(window) {
      recognition.cancelOf(window);
      isUnderWay = false;
    },
  });

  /** The window of ours in which the person was writing when they began to speak. */
  let target: DesktopWindow | undefined;
  /** Somebody speaks, or has words that are not put anywhere yet. */
  let isUnderWay = false;
  let calling: Promise<void> | undefined;
  let hiding: NodeJS.Timeout | undefined;

  // Begins a dictation, or asks the page to end the one under way. Ending only sends a message:
  // isUnderWay stays true until the page has handed in its words or hidden the window.
  async function call(): Promise<void> {
    // Both are needed. After a commit the window stays in sight for a while with isUnderWay
    // already false, and a press in that time begins a new dictation.
    if (dictationWindow.isShown && isUnderWay) {
      (await dictationWindow.show()).send("voice-dictation:toggle-stop");
      return;
    }
    if (!stored().enabled) return console.info("[语音输入] 功能未启用，忽略唤起请求");
    // The timer of the last commit would otherwise hide the window in the middle of the new
    // dictation.
    clearTimeout(hiding);
    // Asked before the small window is shown, as that may change which window has the focus.
    target = focusedWindow();
    // Set before the page is told "shown": a start that comes while this is false is refused.
    isUnderWay = true;
    try {
      // The microphone needs as long as the window: both begin at once.
      const waiting = dictationWindow.waiting;
      waiting?.send("voice-dictation:shown");
      const window = await dictationWindow.show();
      // Where none was waiting, or show gave another window, this page has not been told yet. The
      // same page must not be told twice.
      if (window !== waiting) window.send("voice-dictation:shown");
    } catch (error) {
      // The window's page listens already, and nobody would see that.
      await dictationWindow.close().catch(() => {});
      isUnderWay = false;
      throw error;
    }
  }

  // The page goes back to idle before it is hidden, so it does not come up next time with an old
  // result. The timer does not keep the process alive.
  function hideSoon(window: DesktopWindow, ms: number): void {
    hiding = setTimeout(() => {
      if (window.isClosed) return;
      window.send("voice-dictation:state", { status: "idle" });
      dictationWindow.hide().catch((error: unknown) => console.warn("[语音输入] 浮窗没能隐藏:", error));
    }, ms).unref();
  }

  // Tries a window of ours, then the cursor of whatever program is in front, then the clipboard. A
  // failed paste that ends on the clipboard still counts as success; mode tells the page where the
  // text is.
  async function commit(given: string): Promise<VoiceCommitResult> {
    const text = trimmedText(given);
    if (!text) return { mode: "clipboard", success: false, message: "没有可输出的语音文本" };
    const { outputMode = "auto" } = stored();
    // The main window stands in for a target closed meanwhile. In "auto" it does so only if the
    // person began in one of our windows; with no target the text goes to the cursor.
    // "riziro-input" without an open window ends at the clipboard.
    const window = [target, mainWindow()].find((each) => each && !each.isClosed);
    if (window && (outputMode === "riziro-input" || (outputMode === "auto" && target))) {
      window.send("voice-dictation:insert-text", { text });
      return { mode: "riziro-input", success: true, message: "已写入 Riziro 输入框" };
    }
    if (outputMode === "auto") {
      // Kept from before the hiding, because it also decides below whether the window has to come
      // back. A window that takes the keys would receive the paste itself.
      const isInTheWay = dictationWindow.takesKeys;
      try {
        if (isInTheWay) await dictationWindow.hide();
        await desktop.system.pasteText(text);
        return { mode: "cursor", success: true, message: "已写入当前光标位置" };
      } catch (failure) {
        const error = (failure as Error).message;
        console.warn("[语音输入] 自动粘贴失败，已保留文本到剪贴板:", error);
        // Copied before the window returns, so its message is already true when it is read.
        await desktop.clipboard.writeText(text);
        const isNeverPossible = failure instanceof UnavailableError;
        const message = isNeverPossible
          ? "这个桌面不允许自动输入，已复制到剪贴板，请自己粘贴"
          : "自动粘贴失败，已复制到剪贴板";
        if (isInTheWay) (await dictationWindow.show()).send("voice-dictation:state", { status: "error", message });
        return { mode: "clipboard", success: true, message, error };
      }
    }
    await desktop.clipboard.writeText(text);
    return { mode: "clipboard", success: true, message: "已复制到剪贴板" };
  }

  // A second press while the window is still opening shares the first call, and does not end what
  // has just begun. A failed call is cleared too, so the next press tries again.
  const toggle = (): Promise<void> => (calling ??= call().finally(() => (calling = undefined)));

  return {
    /** The key and the button: they begin a dictation, and end the one that is under way. */
    toggle,
    async prepare(): Promise<void> {
      if (!stored().enabled) return;
      await dictationWindow.prepare();
      console.info("[语音输入] 浮窗预创建完成");
    },
    /** Nobody hears any more where words go. What was heard stays. */
    pause(why: string): void {
      if (isUnderWay) dictationWindow.waiting?.send("voice-dictation:state", { status: "error", message: why });
    },
    async close(): Promise<void> {
      clearTimeout(hiding);
      recognition.close();
      await dictationWindow.close();
    },

    registerHandlers({ messages }: Pick<DesktopRuntime, "messages">): void {
      messages.handle("voice-dictation:get-settings", stored);
      messages.handle("voice-dictation:update-settings", (_, changes) => {
        const updated = update(changes);
        // The answer does not wait for the window. The settings are saved by now, and trouble with
        // the window is only logged.
        const follow = updated.enabled ? dictationWindow.prepare() : dictationWindow.close();
        follow.catch((error: unknown) => console.warn("[语音输入] 浮窗没能准备:", error));
        return updated;
      });
      messages.handle("voice-dictation:test-connection", (_, changes) => {
        const { accessToken } = changes ?? {};
        // An empty or blank token field means the stored token, so other options can be tested
        // without typing it again.
        const isTyped = typeof accessToken === "string" && accessToken.trim() !== "";
        return recognition.test(
          accessWith({ ...stored(), ...changes }, isTyped ? accessToken : settings.voiceDictationToken()),
        );
      });
      messages.handle("voice-dictation:toggle", toggle);
      messages.handle("voice-dictation:start", ({ window }, { sessionId }) => {
        if (window.isClosed) throw new Error("语音输入窗口不存在");
        // The microphone is open only while the person sees it.
        if (!isUnderWay) throw new Error("语音输入已关闭");
        return recognition.start(checkedId(sessionId), window);
      });
      messages.handle("voice-dictation:send-audio", (_, { sessionId, data }) => {
        if (!(data instanceof Uint8Array)) throw new Error("语音数据无效");
        recognition.sendAudio(sessionId, data);
      });
      messages.handle("voice-dictation:stop", (_, { sessionId }) => recognition.stop(sessionId));
      messages.handle("voice-dictation:cancel", (_, { sessionId }) => recognition.cancel(sessionId));
      messages.handle("voice-dictation:commit", async ({ window }, { text }) => {
        const result = await commit(text);
        isUnderWay = false;
        // Text on the clipboard still has to be pasted, so that message stays 3 seconds. An empty
        // text also has mode "clipboard", but no success, and gets 1.2 seconds.
        hideSoon(window, result.mode === "clipboard" && result.success ? COPIED_MS : DONE_MS);
        return result;
      });
      messages.handle("voice-dictation:hide", async ({ window }) => {
        recognition.cancelOf(window);
        isUnderWay = false;
        await dictationWindow.hide();
      });
      messages.handle("voice-dictation:resize", async ({ window }, wanted) => {
        // Other windows can send this message too; theirs is ignored.
        if (dictationWindow.isOf(window)) await dictationWindow.resize(window, wanted);
      });
      messages.handle("voice-dictation:check-mic-permission", async () => ({
        status: await desktop.system.microphoneAccess(),
      }));
      messages.handle("voice-dictation:request-mic-permission", async () => ({
        status: await desktop.system.microphoneAccess(),
      }));
    },
  };
}

const trimmedText = (value: unknown): string => asText(value).trim();

function checkedId(id: unknown): string {
  if (typeof id !== "string" || id === "") throw new Error("语音会话无效");
  return id;
}

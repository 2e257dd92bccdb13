import { isRecord } from "@riziro/shared";
import type { PluginView } from "@riziro/shared/messages";
import type { FrameNews, FrameQuestion, PluginPagePushName } from "@riziro/shared/plugins";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { PAUSE_MS, whenHandsRest } from "../../lib/hands";
import { hearFrame } from "../../lib/hear-frame";

/** After its file has loaded. Each begins with a script of ours, which speaks at once. */
const mostSilenceMs = 2000;
/** As JSON. To read it takes the host's time, which everybody shares. */
const mostPerSecond = 8_000_000;

/**
 * Stands between a plugin's page and the host: the frame can only speak to this window, and the window says whose it is.
 * Returns the end of it. `stopped` hears why the page cannot go on.
 */
export function serveFrame(
  frame: HTMLIFrameElement,
  { id, address }: PluginView,
  stopped: (reason: string) => void,
): () => void {
  const { origin } = new URL(address);
  const tell = (news: FrameNews) => frame.contentWindow?.postMessage(news, origin);
  let hasSpoken = false;
  let second = 0;
  let said = 0;

  /** How much a page sends is not for the host to find out. */
  function count({ length }: string): void {
    const now = Math.floor(performance.now() / 1000);
    if (now !== second) [second, said] = [now, 0];
    if (said + length > mostPerSecond) throw new Error("插件发送的内容过多，请稍后再试");
    said += length;
  }

  async function hear(question: unknown): Promise<void> {
    if (!isQuestion(question)) return;
    hasSpoken = true;
    const { ask: answer, name, args } = question;
    const isAfterClick = navigator.userActivation.isActive && document.activeElement === frame;
    try {
      count(JSON.stringify(args));
      // A window that opens by itself takes the keys.
      if (opensWindow(args) && !isAfterClick) await new Promise<void>((resolve) => whenHandsRest(PAUSE_MS, resolve));
      tell({ answer, value: await desktopAPI.askForPlugin(id, name, args, isAfterClick) });
    } catch (error) {
      tell({ answer, failure: failureText(error) });
    }
  }
  const over = new AbortController();
  const { signal } = over;
  const crashed = () => stopped("这个插件页面意外退出了");
  const loaded = () => {
    const missing = () => !hasSpoken && !signal.aborted && stopped("这个插件页面没能载入");
    setTimeout(missing, mostSilenceMs);
  };
  frame.addEventListener("crash", crashed, { signal });
  frame.addEventListener("load", loaded, { signal, once: true });
  const ends = [
    () => over.abort(),
    hearFrame({
      frame: () => frame.contentWindow,
      hear: (data) => void hear(data),
      flooded: () => stopped("这个插件页面不停地发送消息，已被停止"),
    }),
    desktopAPI.onPluginPagePush((viewId, name, payload) => {
      if (viewId === id) tell({ push: name as PluginPagePushName, payload });
    }),
  ];
  return () => ends.forEach((end) => end());
}

const opensWindow = ([request]: readonly unknown[]) =>
  isRecord(request) && /^window\.floating\.(?:open|show)$/.test(String(request.operation));

const isQuestion = (data: unknown): data is FrameQuestion =>
  isRecord(data) && typeof data.ask === "string" && typeof data.name === "string" && Array.isArray(data.args);

import { isRecord } from "@riziro/shared";
import type { PluginView } from "@riziro/shared/messages";
import type { FrameNews, FrameQuestion, PluginPagePushName } from "@riziro/shared/plugins";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { hearFrame } from "../../lib/hear-frame";

/** As JSON. What a tool answers is the longest that a page has to say. */
const longestQuestion = 8_000_000;

/**
 * Stands between a plugin's page and the host: the frame can only speak to this window, and the window says whose it is.
 * Returns the end of it.
 */
export function serveFrame(frame: HTMLIFrameElement, { id, address }: PluginView, flooded: () => void): () => void {
  const { origin } = new URL(address);
  const tell = (news: FrameNews) => frame.contentWindow?.postMessage(news, origin);

  async function hear(question: unknown): Promise<void> {
    if (!isQuestion(question)) return;
    const { ask: answer, name, args } = question;
    try {
      if (JSON.stringify(args).length > longestQuestion) throw new Error("插件发送的内容过大");
      tell({ answer, value: await desktopAPI.askForPlugin(id, name, args) });
    } catch (error) {
      tell({ answer, failure: failureText(error) });
    }
  }
  const ends = [
    hearFrame({ frame: () => frame.contentWindow, hear: (data) => void hear(data), flooded }),
    desktopAPI.onPluginPagePush((viewId, name, payload) => {
      if (viewId === id) tell({ push: name as PluginPagePushName, payload });
    }),
  ];
  return () => ends.forEach((end) => end());
}

const isQuestion = (data: unknown): data is FrameQuestion =>
  isRecord(data) && typeof data.ask === "number" && typeof data.name === "string" && Array.isArray(data.args);

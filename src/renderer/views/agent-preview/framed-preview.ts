/** Pages of files stand in a frame that may run their scripts, and reaches neither this page nor the host. */
import { isRecord } from "@riziro/shared";
import { hearFrame } from "../../lib/hear-frame";
import type { RenderedPreview } from "./rendered-preview";
import { settle, within } from "./settle";

const LIMIT_MS = 20_000;

async function loadFrame(place: HTMLElement, address: string, sandbox = "allow-scripts"): Promise<HTMLIFrameElement> {
  const frame = document.createElement("iframe");
  frame.setAttribute("sandbox", sandbox);
  frame.className = "block size-full border-0";
  const loaded = new Promise<void>((resolve, reject) => {
    frame.onload = () => resolve();
    frame.onerror = () => reject(new Error("嵌入预览加载失败"));
  });
  frame.src = address;
  place.append(frame);
  await within(LIMIT_MS, "嵌入预览加载超时", loaded);
  return frame;
}

export async function frameHtml(place: HTMLElement, address: string): Promise<RenderedPreview> {
  // As for people: its folder is an origin of its own, and pages that keep something there work.
  await loadFrame(place, address, "allow-scripts allow-same-origin");
  return { pageCount: 1 };
}

/** The viewer of a PDF says how many pages there are, and shows the one that it is asked for. */
export async function framePdf(place: HTMLElement, address: string): Promise<RenderedPreview> {
  const heard: { type?: unknown; pageCount?: unknown; page?: unknown }[] = [];
  let news = () => {};
  const dispose = hearFrame({
    frame: () => place.querySelector("iframe")?.contentWindow,
    hear(data) {
      if (isRecord(data)) heard.push(data);
      news();
    },
    flooded: () => place.replaceChildren(),
  });
  /** The viewer may have spoken before the frame counts as loaded. */
  const told = (type: string, page?: number) =>
    new Promise<(typeof heard)[number]>((resolve) => {
      news = () => {
        const found = heard.find((message) => message.type === type && (page === undefined || message.page === page));
        if (found) resolve(found);
      };
      news();
    });

  try {
    const frame = await loadFrame(place, address);
    const { pageCount } = await within(LIMIT_MS, "PDF 解析超时", told("agent-preview:pdf-ready"));
    return {
      pageCount: Number(pageCount),
      async showPage(page) {
        heard.length = 0;
        frame.contentWindow?.postMessage({ type: "agent-preview:select-pdf-page", page }, "*");
        await within(LIMIT_MS, "PDF 页面渲染超时", told("agent-preview:pdf-page-rendered", page));
        await settle();
      },
      dispose,
    };
  } catch (error) {
    dispose();
    throw error;
  }
}

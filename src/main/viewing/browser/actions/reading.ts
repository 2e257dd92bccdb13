/*
 * Lets an agent list a tab's elements, extract its content, wait for a condition or take a picture
 * of it. Each operation hands its steps to work, which gives them the tab, its page, the session
 * and the signal, and they leave a trace in the session. Observing renews the tab's references, so
 * refs from an earlier observation no longer resolve. Extraction tries the words that wordsIn has
 * for the tab, then a PDF, then the page's frames. Long texts and large pictures are cut down to
 * limits set here, and a note tells the agent how to get the rest.
 */
import { messageOf } from "@riziro/shared";
import { DEEPEST, type ExtractInput, type PageCondition } from "@riziro/shared/page-visitor";
import { PageScriptError } from "../page/frames";
import { assertGoesOn, BrowserTimeoutError, OperationAbortedError, pause } from "../page/limits";
import { COMMAND_LIMIT_MS, type LivePage } from "../page/live-page";
import { endHighlight } from "./highlight";
import { readElements } from "./observe";
import { extractFromAll, frameWhere } from "./whole-page";
import { pdfIn, showsPdf } from "./web-pdf";
import { pageOfTab, clamp, checkedSelector, type ActionPorts, type Target, type DoWork } from "./work";

const DEFAULT_ELEMENTS = 120;
/** So often a page is looked at that has loaded, asks for nothing more and is still empty. */
const LOOKS = 20;
const DRAWING_LIMIT_MS = 10_000;

/** How the agent learns what a page shows. */
export function reading({ wordsIn, wordsOfPdf }: Pick<ActionPorts, "wordsIn" | "wordsOfPdf">, work: DoWork) {
  // A PDF that can't be read gives no items and a note with another way to go on, so the agent
  // gets an answer and not an error.
  async function partsOfPdf(shown: Parameters<typeof pdfIn>[0], isWhole: boolean, most: number) {
    const nothing = (note: string) => ({ items: [], truncated: false, note });
    if (!isWhole) return nothing("PDF 文件里没有网页元素。不带 selector，用 mode text 读取它的文字。");
    try {
      return partsOf(await wordsOfPdf(await pdfIn(shown)), most, "可以把这个 PDF 下载到工作目录，再用 Read 读取");
    } catch (error) {
      // A stopped operation has to end here; as a note it would look like an unreadable file, and
      // the work would go on.
      if (error instanceof OperationAbortedError) throw error;
      return nothing(`没能读出这个 PDF 的文字：${messageOf(error)}。用 BrowserScreenshot 查看页面。`);
    }
  }

  return {
    observe: (target: Target, count = DEFAULT_ELEMENTS) =>
      work(target, async ({ page, tab, session, signal }) => {
        try {
          let { elements, total } = await readElements(page, count, signal);
          // Only a page without any elements is asked whether it shows a PDF, which spares other
          // pages the question.
          const isPdf = total === 0 && (await showsPdf({ page, signal }));
          // Applications draw themselves a moment after their page has loaded, with what they ask for then.
          const end = performance.now() + DRAWING_LIMIT_MS;
          // A tab without a url, a PDF and a page that already has elements skip the loop.
          // Otherwise it ends with the first element, after 20 quiet looks about 100 ms apart, or
          // after 10 seconds.
          for (
            let looks = 0;
            tab.state.url && !isPdf && total === 0 && looks < LOOKS && performance.now() < end;
            looks++
          ) {
            await pause(100, signal);
            ({ elements, total } = await readElements(page, count, signal));
            // Open requests start the count of looks again, so a site that takes 3 seconds to
            // answer is still waited for. The time limit ends this for pages that keep asking.
            if (page.requests.pending > 0) looks = 0;
          }
          // Renewing the references outlasts this call, so a stopped agent must not get that far.
          assertGoesOn(signal);
          page.web.devtools.tell("Runtime.releaseObjectGroup", { objectGroup: "riziro" });
          // There is one ref for each element, in the same order; the answer below pairs them by
          // index.
          const refs = tab.references.renew(elements);
          await tab.refresh();
          session.trace(tab, "observe", `读取到 ${refs.length}/${count} 个元素（可交互优先，AX 深度 ${DEEPEST}）`);
          // With 300 elements on the page and 120 listed, 180 are left and the note says so. With
          // none left the note is false, and the answer has no such field.
          const left = total - elements.length;
          const note = isPdf
            ? "这个标签页显示的是一个 PDF 文件，里面没有可以操作的元素。用 BrowserExtract（不带 selector）读取它的文字，用 BrowserScreenshot 查看页面。"
            : left > 0 &&
              `还有 ${left} 个元素没有列出，其中文字最先省略。用 BrowserExtract 读正文，或用更大的 maxElements 重新观察。`;
          return {
            ...pageOfTab(tab),
            generation: tab.references.generation,
            elements: elements.map(({ role, name, editable, state, options }, index) => ({
              ref: refs[index]!.ref,
              role,
              name,
              editable,
              ...(state && { state }),
              ...(options && { options }),
            })),
            ...(note && { note }),
          };
        } catch (error) {
          // Being stopped says nothing about the page, so the trace has it as unknown and not as
          // failed. The caller gets the error in all three cases.
          if (error instanceof OperationAbortedError) session.trace(tab, "observe", "页面观察已停止", "unknown");
          else if (error instanceof BrowserTimeoutError) {
            session.trace(tab, "observe", "页面观察超时，可重试或重新加载页面", "failed");
          } else session.trace(tab, "observe", "页面观察失败", "failed");
          throw error;
        }
      }),

    async extract(target: Target, input: Partial<ExtractInput>) {
      const { mode = "text", limit } = input;
      const standard = { text: "body", links: "a", table: "table", attributes: "body" };
      const selector = checkedSelector(input.selector, "提取") || standard[mode];
      return work(target, async (doing) => {
        const { tab, session } = doing;
        // A missing or infinite limit and NaN become 50. Others are rounded down and kept within 1
        // and 100: 7.9 gives 7, 0 gives 1 and 500 gives 100.
        const most = Number.isFinite(limit) ? clamp(Math.floor(limit!), 1, 100) : 50;
        // Mode attributes has body as its default too, so the selector alone does not tell that
        // the whole text is wanted.
        const isWhole = selector === "body" && mode === "text";
        const words = isWhole ? await wordsIn(tab) : undefined;
        // Empty words count as none, and the page is then looked at as a PDF or as a document.
        const { items, truncated, note } = words
          ? partsOf(words, most, "请用 Read 读取这个文件")
          : (await showsPdf(doing))
            ? await partsOfPdf(doing, isWhole, most)
            : withNote(await extractFromAll({ mode, selector, limit: most }, doing));
        session.trace(tab, "extract", `提取 ${mode} 内容 ${items.length} 项${truncated ? "（已截断）" : ""}`);
        return {
          ...pageOfTab(tab),
          selector,
          mode,
          items,
          truncated,
          ...(note && { note }),
        };
      });
    },

    async waitFor(target: Target, condition: PageCondition, limitMs = 10_000) {
      if (!condition.value.trim()) throw new Error("等待条件不能为空。");
      // Written as a negated range so that NaN is refused as well.
      if (!(limitMs >= 250 && limitMs <= 30_000)) throw new Error("等待超时必须在 250 到 30000 毫秒之间。");
      return work(target, async (doing) => {
        const { tab, session, signal } = doing;
        let fault = "";
        // The pause stands in the loop's last clause so that continue passes through it too. The
        // condition is looked at once before any pause.
        for (
          const begun = performance.now();
          !fault && performance.now() - begun <= limitMs;
          await pause(100, signal)
        ) {
          assertGoesOn(signal);
          const place = await frameWhere(condition, doing).catch((error: unknown) => {
            // Being stopped and timing out end the wait with an error. A PageScriptError ends it
            // with a note, since fault stops the loop. After other errors the next round asks
            // again.
            if (error instanceof OperationAbortedError || error instanceof BrowserTimeoutError) throw error;
            // Between two documents there is nobody to ask.
            if (error instanceof PageScriptError) fault = error.message;
          });
          if (!place) continue;
          await tab.refresh();
          session.trace(tab, "wait", `已满足${condition.kind}等待条件`);
          return { ...pageOfTab(tab), matched: true };
        }
        session.trace(tab, "wait", `等待${condition.kind}条件超时`, "failed");
        // A condition that isn't met in time is an answer with matched false, not an error.
        return { ...pageOfTab(tab), matched: false, ...(fault && { note: fault }) };
      });
    },

    screenshot: (target: Target) =>
      work(target, async ({ page, tab, session, signal }) => {
        endHighlight(page);
        if (tab.state.loadError) throw new Error(`页面加载失败，没有可截取的内容：${tab.state.loadError}`);
        try {
          const picture = await takeScreenshot(page, signal);
          session.trace(tab, "screenshot", "截取当前页面");
          return { tabId: tab.tabId, url: tab.state.url, ...picture };
        } catch (error) {
          session.trace(tab, "screenshot", "截取失败：页面没有给出图像", "failed");
          throw error;
        }
      }),
  };
}

/** As long as the text of one element of a page can be. */
const LONGEST_PART = 8000;
/** What a model can still read at once. */
const MOST_WORDS = 80_000;

/** A document in parts that end with a line, where there is one. */
function partsOf(words: string, limit: number, wayToRest: string) {
  const items: { text: string }[] = [];
  let start = 0;
  // MOST_WORDS is compared with the start of a part, so a part that begins below it is still given
  // whole.
  while (start < words.length && items.length < limit && start < MOST_WORDS) {
    const longest = start + LONGEST_PART;
    // With start 0 and the last line break at 7990, the part ends after it, at 7991, and the next
    // begins there. A stretch without a line break gives 0 or an end before start, and is cut at
    // 8000.
    const lineEnd = longest < words.length ? words.lastIndexOf("\n", longest) + 1 : words.length;
    const end = lineEnd > start ? lineEnd : longest;
    items.push({ text: words.slice(start, end) });
    start = end;
  }
  const truncated = start < words.length;
  const note = truncated && `文件共 ${words.length} 个字符，这里是前 ${start} 个。其余${wayToRest}。`;
  return { items, truncated, note };
}

const withNote = ({ items, truncated, total }: Awaited<ReturnType<typeof extractFromAll>>) => ({
  items,
  truncated,
  note: truncated && restOf(items.length, total),
});

/**
 * Truncated can mean two things: items were left out, or all are here but a long text among them
 * was cut.
 */
const restOf = (count: number, total: number) =>
  count < total
    ? `共有 ${total} 项，这里是前 ${count} 项。其余请用更窄的 selector 读取。`
    : "较长的文字没有读完，请用更窄的 selector（例如 p）读取。";

/** More is no use to a model, and costs it what it could read instead. */
const LONGEST_SIDE = 1600;
/**
 * Counted in characters of base64, four for three bytes, so the picture itself may have about 1.1
 * MB.
 */
const MOST_BASE64 = 1_500_000;
const qualities = [82, 65, 45];

/** What is in view, as a picture for a model. */
async function takeScreenshot(page: LivePage, signal: AbortSignal) {
  const { send } = page.commands({ signal, ms: COMMAND_LIMIT_MS + 3000 });
  const { cssVisualViewport } = await send("Page.getLayoutMetrics");
  const { clientWidth: width, clientHeight: height, pageX: x, pageY: y } = cssVisualViewport;
  // Large views shrink and small ones are not enlarged: 3200 by 1800 gives 0.5, 1280 by 720 stays
  // at 1.
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height));
  const clip = { x, y, width, height, scale };
  let data = "";
  // The first quality that fits is taken, so a picture is made again only when it was too long.
  // After the last one the length is checked once more below.
  for (const quality of qualities) {
    ({ data } = await send("Page.captureScreenshot", { format: "jpeg", quality, clip }));
    if (data.length <= MOST_BASE64) break;
  }
  // Empty data is short enough to leave the loop at once, so it has to be caught here.
  if (!data) throw new Error("截图为空：图像编码失败。请改用 BrowserObserve 获取页面信息。");
  if (data.length > MOST_BASE64) throw new Error("截图过大，请缩小页面或改用 BrowserObserve。");
  return { mimeType: "image/jpeg", base64: data };
}

/*
 * Clicks, fills, presses, scrolls and runs scripts in a page on behalf of the agent. The caller's
 * work function supplies the page, the tab and the signal, and each action then leaves a trace in
 * the session and returns what is known of its outcome. A click tells apart what was seen to
 * change, what was sent without a visible effect and what was not sent; a key press only claims to
 * be dispatched. Typed text is traced by its length, never by its content.
 */
import type { DomActionInput, ScrollInput } from "@riziro/shared/page-visitor";
import { OperationAbortedError, until } from "../page/limits";
import { PAGE_IS_CLOSED } from "../page/live-page";
import { clickElement } from "./click";
import { watchEffects } from "./effects";
import { evaluateScript } from "./evaluate-script";
import { fillElement, lengthOf } from "./fill";
import { parseBrowserPress, pressKey, SPACE } from "./keys";
import { pointAt } from "./places";
import { frameWith } from "./whole-page";
import {
  checkedSelector,
  clamp,
  MOST_SELECTOR,
  pageOfTab,
  resultOf,
  type ActionPorts,
  type DoWork,
  type Target,
} from "./work";

/** Until a new page has its tab, or it is clear that nobody takes the file. */
const GIVING_MS = 2000;

/** What the agent does in a page. */
export function acting(ports: Pick<ActionPorts, "session">, work: DoWork) {
  return {
    async click(target: Target, ref: string) {
      const session = ports.session();
      const tab = session.agentTab(target.tabId);
      const { references } = tab;
      // Further down, a click with an unknown outcome marks its reference uncertain. That mark is
      // asked about here, before any work is requested, so that the same click is not blindly
      // repeated.
      references.assertCertain(ref);
      const element = references.resolve(ref);
      const { label } = element;
      // The guard is taken now and asked when the work begins, because the page may have moved on
      // in between.
      const assertCurrent = references.guard(target.signal);
      const clicked = work({ ...target, tabId: tab.tabId }, async ({ page, signal }) => {
        assertCurrent();
        try {
          const isLoading = () => tab.state.loading;
          // The count and the tab ids must be taken before the click, or what the click itself
          // brings could not be told from what was there already.
          const { given } = page;
          const tabsBefore = new Set(session.tabs.keys());
          const newTabs = () => [...session.tabs.keys()].filter((id) => !tabsBefore.has(id));
          const { outcome: effect, appeared } = await clickElement(element, { page, references, isLoading, signal });
          // Most of the time the count has not risen and there is nothing to wait for. If it has,
          // a tab of its own or a note that it was left to the person may follow a little later.
          if (page.given > given)
            await until(() => newTabs().length > 0 || Boolean(tab.leftToPerson), GIVING_MS, signal);
          const openedTabs = newTabs();
          // A new tab is proof enough even where the clicked page looks the same: an effect of
          // "unknown" then becomes "verified".
          const outcome = openedTabs.length > 0 || tab.leftToPerson ? "verified" : effect;
          if (outcome === "unknown") references.markUncertain(ref);
          await tab.refresh();
          if (outcome === "verified") session.trace(tab, "click", `点击 ${label} 已确认页面发生变化`);
          else if (outcome === "unknown") session.trace(tab, "click", `点击 ${label} 结果未知，请重新观察`, outcome);
          else session.trace(tab, "click", `点击 ${label} 未发送`, outcome);
          const news = openedTabs.length > 0 && `新标签已打开：${openedTabs.join("、")}。用 BrowserSelectTab 改用它。`;
          // Without new tabs, news is false and the note for the outcome takes its place.
          // Spreading the false that told gives for an empty list adds no field.
          return { clicked: element.name, ...resultOf(tab, outcome, news || clickNotes[outcome]), ...told(appeared) };
        } catch (error) {
          const isStopped = error instanceof OperationAbortedError;
          // A stop can come after the click has been sent, so its result is unknown rather than
          // failed.
          if (isStopped) references.markUncertain(ref);
          session.trace(tab, "click", `点击 ${label} 未完成，未自动重试`, isStopped ? "unknown" : "failed");
          throw error;
        }
      });
      // This stands outside the work so that it also catches a closed page that the work itself
      // reports. It turns into success only if the tab has left the session too; any other error
      // goes on to the caller.
      return clicked.catch((error: Error) => {
        // Windows in which people log in close themselves.
        if (error.message !== PAGE_IS_CLOSED || session.tabs.has(tab.tabId)) throw error;
        const note = "点击后这个标签页已关闭。用 BrowserListTabs 查看其余标签，用 BrowserSelectTab 选择一个继续。";
        return { clicked: element.name, ...resultOf(tab, "verified", note) };
      });
    },

    async fill(target: Target, ref: string, text: string) {
      // This limit counts UTF-16 units, while the trace counts code points: one emoji may be 2
      // here and 1 there.
      if (text.length > 10_000) throw new Error("单次输入不能超过 10000 个字符。");
      return work(target, async ({ page, tab, session, signal }) => {
        const element = tab.references.resolve(ref);
        if (!element.editable) {
          throw new Error("目标元素不是可编辑字段，请重新观察后选择 input、textarea 或 contenteditable。");
        }
        const summary = `在 ${element.label} 输入 ${lengthOf(text)} 个字符`;
        try {
          const isWritten = await fillElement(element, text, { page, references: tab.references, signal });
          // True means that the page's own write was needed after typing had not taken hold, and
          // the trace says so.
          session.trace(tab, "fill", `${summary}（已脱敏）${isWritten ? "，已通过回写生效" : ""}`);
          return { filled: element.name, ...resultOf(tab, "verified") };
        } catch (error) {
          const status = error instanceof OperationAbortedError ? "unknown" : "failed";
          session.trace(tab, "fill", `${summary}但未生效（已脱敏），请重新观察或改用 DOM 操作`, status);
          throw error;
        }
      });
    },

    async press(target: Target, input: string) {
      // Parsing comes first, so an input that is no key and no valid text throws before any page
      // is touched.
      const press = parseBrowserPress(input);
      return work(target, async ({ page, tab, session, signal }) => {
        const { send } = page.commands({ signal });
        let appeared: string[] = [];
        if (press.kind === "text") {
          // The word "Space" is pressed as a key, so that buttons react to it. Other text, even a
          // single " ", is inserted without key events.
          await (input === "Space" ? pressKey(SPACE, { send }) : send("Input.insertText", { text: press.text }));
          session.trace(tab, "press", `输入 ${lengthOf(press.text)} 个字符（已脱敏）`, "dispatched");
        } else {
          // The watcher takes its first look here, so it has to be ready before the key goes out.
          // Only the words that appeared are used afterwards.
          const settled = await watchEffects({
            page,
            frame: page.mainFrame,
            isLoading: () => tab.state.loading,
            signal,
          });
          await pressKey(press, { send });
          session.trace(tab, "press", `按下 ${press.name}`, "dispatched");
          ({ appeared } = await settled());
        }
        await tab.loaded(signal);
        return { ...resultOf(tab, "dispatched"), ...told(appeared) };
      });
    },

    async scroll(target: Target, input: Partial<ScrollInput>) {
      const { direction = "down", amount } = input;
      const selector = checkedSelector(input.selector, "滚动");
      return work(target, async (doing) => {
        const { page, tab, session, signal } = doing;
        // The direction alone decides which way to go, so the sign is dropped: -300 becomes 300.
        // Values are kept from 1 to 20,000, and a missing or infinite amount stays undefined for
        // the page to settle.
        const by = Number.isFinite(amount) ? clamp(Math.abs(amount!), 1, 20_000) : undefined;
        const frame = await frameWith(selector, doing);
        const scrolled = await page.visit(frame, signal)("scroll", { direction, selector, amount: by });
        if (!scrolled.ok) {
          session.trace(tab, "scroll", scrolled.error, "failed");
          throw new Error(scrolled.error);
        }
        const place = selector && `（${selector.slice(0, 60)}）`;
        session.trace(tab, "scroll", `滚动页面 ${direction}${place}`);
        const { ok: _, ...position } = scrolled;
        return { ...pageOfTab(tab), ...position };
      });
    },

    domAction: (target: Target, input: DomActionInput) =>
      work(target, async (doing) => {
        const { page, tab, session, signal } = doing;
        const { action, selector, text } = input;
        if (!selector.trim()) throw new Error("CSS selector 不能为空。");
        if (selector.length > MOST_SELECTOR) throw new Error("CSS selector 不能超过 1000 个字符。");
        // Only a missing text is refused; an empty one is allowed and can clear a field.
        if (action === "fill" && text === undefined) throw new Error("fill 操作需要 text。");
        if ((text?.length ?? 0) > 10_000) throw new Error("输入文本不能超过 10000 个字符。");
        const frame = await frameWith(selector, doing);
        const inFrame = page.visit(frame, signal);
        const result = await inFrame("domAction", input);
        // The place is asked for only after a focus that succeeded, in the same frame, and then
        // the pointer is sent there as well.
        const place = action === "focus" && result.ok && (await inFrame("pointToPress", selector));
        if (place) await pointAt(place, frame, page, signal);
        session.trace(tab, "dom", `DOM ${action}：${selector.slice(0, 100)}`, "dispatched");
        return { tabId: tab.tabId, url: tab.state.url, result };
      }),

    async evaluate(target: Target, script: string) {
      if (!script.trim()) throw new Error("页面脚本不能为空。");
      if (script.length > 20_000) throw new Error("页面脚本不能超过 20000 个字符。");
      return work(target, async ({ page, tab, session, signal }) => {
        const result = await evaluateScript(script, page.commands({ signal }));
        session.trace(tab, "script", `执行页面 JavaScript（${script.length} 字符）`, "dispatched");
        return { tabId: tab.tabId, url: tab.state.url, result };
      });
    },
  };
}

/**
 * Gives false for an empty list, which adds nothing when it is spread into an answer.
 */
const told = (appeared: string[]) => appeared.length > 0 && { appeared };

const clickNotes = {
  verified: undefined,
  unknown: "点击已发送，但没有看到页面变化。请用 BrowserObserve 确认，不要直接重复点击。",
  failed: "这个元素现在不能点击，没有点击。请先完成它需要的步骤，再重新观察页面。",
};

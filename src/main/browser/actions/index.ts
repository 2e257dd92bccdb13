/**
 * What an agent does in the pages of its session. It cannot see them, so every answer says honestly what came of an
 * action, and nothing that it types stands in a trace or an error.
 */
import type { BrowserTraceEntry } from "@riziro/shared/messages";
import {
  DEEPEST,
  type DomActionInput,
  type ExtractInput,
  type PageCondition,
  type ScrollInput,
} from "@riziro/shared/page-visitor";
import { PageScriptError } from "../page/frames";
import { assertGoesOn, BrowserTimeoutError, OperationAbortedError, pause, until } from "../page/limits";
import { PAGE_IS_CLOSED, type LivePage } from "../page/live-page";
import type { PagePorts } from "../page/page-ports";
import type { SessionBrowser } from "../sessions/session-browser";
import type { BrowserTab } from "../sessions/tab";
import { clickElement } from "./click";
import { watchEffects } from "./effects";
import { evaluateScript } from "./evaluate-script";
import { fillElement, lengthOf } from "./fill";
import { endHighlight } from "./highlight";
import { parseBrowserPress, pressKey, SPACE } from "./keys";
import { readElements } from "./observe";
import { pointAt } from "./places";
import { takeScreenshot } from "./screenshot";
import { extractFromAll, frameWhere, frameWith } from "./whole-page";

export interface ActionPorts extends Pick<PagePorts, "checkAddress"> {
  /** The browser in which the agent works. */
  session(): SessionBrowser;
  /** Throws until the person knows what agents may do here. */
  assertRiskAcknowledged(): void;
}

/** Which page, and for how long. */
export interface Target {
  tabId?: string | undefined;
  signal: AbortSignal;
}

/**
 * What an operation gets once its tab is ready for the agent.
 */
interface Work {
  page: LivePage;
  tab: BrowserTab;
  session: SessionBrowser;
  signal: AbortSignal;
}

export type BrowserActions = ReturnType<typeof createBrowserActions>;

/**
 * How many elements `observe` reads when the caller names no number.
 */
const DEFAULT_ELEMENTS = 120;
/** Until a new page has its tab, or it is clear that nobody takes the file. */
const GIVING_MS = 2000;
/**
 * How long `observe` goes on looking at a page that shows no elements yet.
 */
const DRAWING_MS = 2000;
const MOST_SELECTOR = 1000;

/**
 * Most actions run through `work`, which finds the tab and hands over its page. They leave a trace
 * in the session and answer with the place of the tab, so that an agent knows where it stands
 * after each step.
 */
export function createBrowserActions(ports: ActionPorts) {
  async function work<Result>({ tabId, signal }: Target, operation: (work: Work) => Promise<Result>) {
    const session = ports.session();
    ports.assertRiskAcknowledged();
    const tab = session.agentTab(tabId);
    // The inner `signal` hides the outer one on purpose. Operations must use the one that the tab
    // gives them, not that of the caller.
    return tab.runForAgent((page, signal) => operation({ page, tab, session, signal }), signal);
  }

  const placeOf = ({ tabId, state: { url, title, loadError } }: BrowserTab) => ({
    tabId,
    url,
    title,
    ...(loadError && { loadError }),
  });
  function resultOf(tab: BrowserTab, status?: BrowserTraceEntry["status"], note?: string) {
    const { loading, dialog } = tab.state;
    // What was left to the person comes before the caller's note and is told once, as the next
    // line clears it. Whoever needs `leftToPerson` must read it before calling this.
    const news = tab.leftToPerson ?? note;
    tab.leftToPerson = undefined;
    // Order matters: the dialog's note comes last and so replaces any other note while a dialog is
    // open.
    return {
      ...placeOf(tab),
      loading,
      ...(status && { status }),
      ...(news && { note: news }),
      ...(dialog && { dialog: { type: dialog.type, message: dialog.message }, note: "网页正在等待用户回应。" }),
    };
  }

  async function navigate(target: Target, address: string) {
    const session = ports.session();
    ports.assertRiskAcknowledged();
    // The tab is settled before the address check is awaited and then passed on by id. Otherwise
    // the agent's choice of another tab meanwhile would send the address there.
    const tab = session.agentTab(target.tabId);
    const checked = await ports.checkAddress(address);
    // Traces name just the host, not the whole address.
    const { host } = new URL(checked);
    try {
      return await work({ ...target, tabId: tab.tabId }, async ({ page, signal }) => {
        session.trace(tab, "navigate", `正在打开 ${host}`, "dispatched");
        await tab.load(page, checked, signal);
        await tab.loaded(signal);
        session.trace(tab, "navigate", `已打开 ${host}`);
        return resultOf(tab);
      });
    } catch (error) {
      // A stopped navigation may already have been sent, so its result is unknown and not failed.
      const isStopped = error instanceof OperationAbortedError;
      const [summary, status] = isStopped
        ? ([`打开 ${host} 已停止，结果未知`, "unknown"] as const)
        : ([`无法打开 ${host}`, "failed"] as const);
      session.trace(tab, "navigate", summary, status);
      throw error;
    }
  }

  // Makes the three actions that differ in their step alone: -1 back, 1 forward, 0 reload. Each
  // waits for the page to load before it answers.
  const moveInHistory = (step: -1 | 0 | 1, summary: string) => (target: Target) =>
    work(target, async ({ tab, page, session, signal }) => {
      await tab.go(page, step, signal);
      await tab.loaded(signal);
      session.trace(tab, "navigate", summary, "dispatched");
      return resultOf(tab);
    });

  return {
    navigate,
    goBack: moveInHistory(-1, "Agent 后退页面"),
    goForward: moveInHistory(1, "Agent 前进页面"),
    reload: moveInHistory(0, "Agent 刷新页面"),

    observe: (target: Target, count = DEFAULT_ELEMENTS) =>
      work(target, async ({ page, tab, session, signal }) => {
        try {
          let { elements, total } = await readElements(page, count, signal);
          // Applications draw themselves a moment after their page has loaded.
          for (const begun = Date.now(); tab.state.url && total === 0 && Date.now() - begun < DRAWING_MS;) {
            await pause(100, signal);
            ({ elements, total } = await readElements(page, count, signal));
          }
          // A stopped observation ends here, before the references are renewed for an agent that
          // will not see the new ones.
          assertGoesOn(signal);
          page.web.devtools.tell("Runtime.releaseObjectGroup", { objectGroup: "riziro" });
          // `refs` must keep the order of `elements`, since the two are joined by index below.
          const refs = tab.references.renew(elements);
          await tab.refresh();
          session.trace(tab, "observe", `读取到 ${refs.length}/${count} 个元素（可交互优先，AX 深度 ${DEEPEST}）`);
          // With 150 elements found and 120 listed, the note speaks of 30 more. With none left
          // there is no note.
          const left = total - elements.length;
          return {
            ...placeOf(tab),
            generation: tab.references.generation,
            elements: elements.map(({ role, name, editable, state, options }, index) => ({
              ref: refs[index]!.ref,
              role,
              name,
              editable,
              ...(state && { state }),
              ...(options && { options }),
            })),
            ...(left > 0 && {
              note: `还有 ${left} 个元素没有列出，其中文字最先省略。用 BrowserExtract 读正文，或用更大的 maxElements 重新观察。`,
            }),
          };
        } catch (error) {
          if (error instanceof OperationAbortedError) session.trace(tab, "observe", "页面观察已停止", "unknown");
          else if (error instanceof BrowserTimeoutError) {
            session.trace(tab, "observe", "页面观察超时，可重试或重新加载页面", "failed");
          } else session.trace(tab, "observe", "页面观察失败", "failed");
          throw error;
        }
      }),

    // Clicks once and does not try again by itself, because a click may have taken effect without
    // a visible sign. The outcome is "verified", "unknown" or "failed", and an unknown one marks
    // the reference as uncertain.
    async click(target: Target, ref: string) {
      const session = ports.session();
      const tab = session.agentTab(target.tabId);
      const { references } = tab;
      // Looks at the mark that an earlier click with unknown outcome has set through
      // `markUncertain`, before anything is sent.
      references.assertCertain(ref);
      const element = references.resolve(ref);
      const { label } = element;
      // The guard is made together with the resolved element and called again inside the
      // operation, so a reference that goes stale in between is noticed before the click.
      const assertCurrent = references.guard(target.signal);
      const clicked = work({ ...target, tabId: tab.tabId }, async ({ page, signal }) => {
        assertCurrent();
        try {
          const isLoading = () => tab.state.loading;
          // The count and the tabs must be noted before the click: what it opened is found by
          // comparing with them.
          const { given } = page;
          const tabsBefore = new Set(session.tabs.keys());
          const newTabs = () => [...session.tabs.keys()].filter((id) => !tabsBefore.has(id));
          const { outcome: effect, appeared } = await clickElement(element, { page, references, isLoading, signal });
          // When the page has given something away during the click, its new tab may come a little
          // later. Without this wait the answer would miss it.
          if (page.given > given)
            await until(() => newTabs().length > 0 || Boolean(tab.leftToPerson), GIVING_MS, signal);
          const openedTabs = newTabs();
          // A new tab or something left to the person proves that the click worked, even if the
          // page itself looks the same. This is read before `resultOf` clears `leftToPerson`.
          const outcome = openedTabs.length > 0 || tab.leftToPerson ? "verified" : effect;
          if (outcome === "unknown") references.markUncertain(ref);
          await tab.refresh();
          if (outcome === "verified") session.trace(tab, "click", `点击 ${label} 已确认页面发生变化`);
          else if (outcome === "unknown") session.trace(tab, "click", `点击 ${label} 结果未知，请重新观察`, outcome);
          else session.trace(tab, "click", `点击 ${label} 未发送`, outcome);
          // False without new tabs, and then the note that belongs to the outcome is used.
          const news = openedTabs.length > 0 && `新标签已打开：${openedTabs.join("、")}。用 BrowserSelectTab 改用它。`;
          return { clicked: element.name, ...resultOf(tab, outcome, news || clickNotes[outcome]), ...told(appeared) };
        } catch (error) {
          const isStopped = error instanceof OperationAbortedError;
          // The click may have gone out before the stop, so the reference becomes uncertain as
          // after an unknown outcome.
          if (isStopped) references.markUncertain(ref);
          session.trace(tab, "click", `点击 ${label} 未完成，未自动重试`, isStopped ? "unknown" : "failed");
          throw error;
        }
      });
      // A click that closes its own tab ends with an error, though it did what it should. It
      // counts as verified if the page was closed and the session no longer has the tab. All other
      // errors pass through.
      return clicked.catch((error: Error) => {
        // Windows in which people log in close themselves.
        if (error.message !== PAGE_IS_CLOSED || session.tabs.has(tab.tabId)) throw error;
        const note = "点击后这个标签页已关闭。用 BrowserListTabs 查看其余标签，用 BrowserSelectTab 选择一个继续。";
        return { clicked: element.name, ...resultOf(tab, "verified", note) };
      });
    },

    async fill(target: Target, ref: string, text: string) {
      // Measured in UTF-16 units, while the trace below counts code points, so the two can differ
      // for emoji.
      if (text.length > 10_000) throw new Error("单次输入不能超过 10000 个字符。");
      return work(target, async ({ page, tab, session, signal }) => {
        const element = tab.references.resolve(ref);
        if (!element.editable) {
          throw new Error("目标元素不是可编辑字段，请重新观察后选择 input、textarea 或 contenteditable。");
        }
        // Holds the element's label and the number of characters. The text itself must stay out,
        // as this goes into the trace on success and on failure.
        const summary = `在 ${element.label} 输入 ${lengthOf(text)} 个字符`;
        try {
          // True when typing was not enough and the text was written directly, which the trace
          // mentions.
          const isWritten = await fillElement(element, text, { page, references: tab.references, signal });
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
      // Parsed first, so that input which cannot be parsed fails before a tab is taken.
      const press = parseBrowserPress(input);
      return work(target, async ({ page, tab, session, signal }) => {
        const { send } = page.commands({ signal });
        let appeared: string[] = [];
        if (press.kind === "text") {
          // The word "Space" is pressed as a real key. Other text is inserted as a whole, without
          // key events for its characters.
          await (input === "Space" ? pressKey(SPACE, { send }) : send("Input.insertText", { text: press.text }));
          session.trace(tab, "press", `输入 ${lengthOf(press.text)} 个字符（已脱敏）`, "dispatched");
        } else {
          // Watching starts before the key is pressed, since changes can only be told against the
          // state before. `settled` is awaited after it.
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
        // A key may set off a navigation, so the answer waits until the tab has loaded.
        await tab.loaded(signal);
        return { ...resultOf(tab, "dispatched"), ...told(appeared) };
      });
    },

    async scroll(target: Target, input: Partial<ScrollInput>) {
      const { direction = "down", amount } = input;
      const selector = checkedSelector(input.selector, "滚动");
      return work(target, async (doing) => {
        const { page, tab, session, signal } = doing;
        // The direction carries the sign, so the amount is made positive: -500 gives 500, 0 gives
        // 1 and 50000 gives 20000. A missing amount or NaN stays undefined.
        const by = Number.isFinite(amount) ? clamp(Math.abs(amount!), 1, 20_000) : undefined;
        const frame = await frameWith(selector, doing);
        const scrolled = await page.visit(frame, signal)("scroll", { direction, selector, amount: by });
        if (!scrolled.ok) {
          session.trace(tab, "scroll", scrolled.error, "failed");
          throw new Error(scrolled.error);
        }
        const place = selector && `（${selector.slice(0, 60)}）`;
        session.trace(tab, "scroll", `滚动页面 ${direction}${place}`);
        // The answer repeats the position without the `ok` flag, which is true here anyway.
        const { ok: _, ...position } = scrolled;
        return { ...placeOf(tab), ...position };
      });
    },

    async extract(target: Target, input: Partial<ExtractInput>) {
      const { mode = "text", limit } = input;
      const standard = { text: "body", links: "a", table: "table", attributes: "body" };
      // A blank selector comes back as "", so `||` is needed to reach the standard one of the
      // mode. `??` would let the blank through.
      const selector = checkedSelector(input.selector, "提取") || standard[mode];
      return work(target, async (doing) => {
        const { tab, session } = doing;
        // A limit of 7.9 gives 7, 0 gives 1 and 500 gives 100. Without a finite number it is 50.
        const most = Number.isFinite(limit) ? clamp(Math.floor(limit!), 1, 100) : 50;
        const { items, truncated, total } = await extractFromAll({ mode, selector, limit: most }, doing);
        session.trace(tab, "extract", `提取 ${mode} 内容 ${items.length} 项${truncated ? "（已截断）" : ""}`);
        return {
          ...placeOf(tab),
          selector,
          mode,
          items,
          truncated,
          ...(truncated && { note: restOf(items.length, total) }),
        };
      });
    },

    async waitFor(target: Target, condition: PageCondition, limitMs = 10_000) {
      if (!condition.value.trim()) throw new Error("等待条件不能为空。");
      // Written as a negation so that NaN is turned away too: each comparison with it is false.
      if (!(limitMs >= 250 && limitMs <= 30_000)) throw new Error("等待超时必须在 250 到 30000 毫秒之间。");
      return work(target, async (doing) => {
        const { tab, session, signal } = doing;
        let fault = "";
        // The first look comes at once, and later ones follow after 100 ms each. A fault of the
        // page script ends the loop early, as asking again would not help.
        for (const begun = Date.now(); !fault && Date.now() - begun <= limitMs; await pause(100, signal)) {
          assertGoesOn(signal);
          // Stops and timeouts are thrown on. Other errors are swallowed and leave `place`
          // undefined, which means another round.
          const place = await frameWhere(condition, doing).catch((error: unknown) => {
            if (error instanceof OperationAbortedError || error instanceof BrowserTimeoutError) throw error;
            // Between two documents there is nobody to ask.
            if (error instanceof PageScriptError) fault = error.message;
          });
          if (!place) continue;
          await tab.refresh();
          session.trace(tab, "wait", `已满足${condition.kind}等待条件`);
          return { ...placeOf(tab), matched: true };
        }
        // Running out of time is an answer with `matched: false`, not an error. A fault of the
        // page script ends here as well and is given as the note.
        session.trace(tab, "wait", `等待${condition.kind}条件超时`, "failed");
        return { ...placeOf(tab), matched: false, ...(fault && { note: fault }) };
      });
    },

    domAction: (target: Target, input: DomActionInput) =>
      work(target, async (doing) => {
        const { page, tab, session, signal } = doing;
        const { action, selector, text } = input;
        if (!selector.trim()) throw new Error("CSS selector 不能为空。");
        if (selector.length > MOST_SELECTOR) throw new Error("CSS selector 不能超过 1000 个字符。");
        // Blank text is allowed, as it empties the field. Only a missing one is refused.
        if (action === "fill" && text === undefined) throw new Error("fill 操作需要 text。");
        if ((text?.length ?? 0) > 10_000) throw new Error("输入文本不能超过 10000 个字符。");
        const frame = await frameWith(selector, doing);
        const inFrame = page.visit(frame, signal);
        const result = await inFrame("domAction", input);
        // The place is asked for only after a focus that succeeded. Other actions do not point at
        // anything.
        const place = action === "focus" && result.ok && (await inFrame("placeOf", selector));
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

    screenshot: (target: Target) =>
      work(target, async ({ page, tab, session, signal }) => {
        // Ended before the picture is taken, so that the mark on an element does not stand in it.
        endHighlight(page);
        // Stands before the `try`, so a page that failed to load is not traced as a failed
        // screenshot.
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

    listTabs() {
      const { sessionId, activeTabId, agentTabId, tabs } = ports.session();
      return { sessionId, exists: tabs.size > 0, activeTabId, agentTabId, tabs: [...tabs.values()].map(tabEntry) };
    },
    async newTab({ signal }: Target, url?: string) {
      const session = ports.session();
      ports.assertRiskAcknowledged();
      // Checked before the tab is added, so a refused address leaves no empty tab behind.
      // `navigate` checks it once more.
      if (url?.trim()) await ports.checkAddress(url);
      const tab = session.addTab({ openedByAgent: true });
      session.giveToAgent(tab);
      session.trace(tab, "tab", `Agent 新建后台工作标签 ${tab.tabId}`);
      return url?.trim() ? navigate({ tabId: tab.tabId, signal }, url) : resultOf(tab);
    },
    selectTab(tabId: string) {
      const session = ports.session();
      const tab = session.shownTab(tabId);
      session.giveToAgent(tab);
      session.trace(tab, "tab", `改用标签页${named(tab)}`);
      return resultOf(tab);
    },
    closeTab(tabId: string) {
      const session = ports.session();
      const tab = session.shownTab(tabId);
      // Traced while the session still has the tab.
      session.trace(tab, "tab", `关闭标签页${named(tab)}`);
      session.closeTab(tabId);
      return { tabId, closed: true };
    },
  };
}

const named = ({ state: { title } }: BrowserTab) => (title ? `“${title}”` : "");

/**
 * Truncation has two causes. With 50 of 80 items the rest was left out, and with 1 of 1 the text
 * of an item was cut.
 */
const restOf = (count: number, total: number) =>
  count < total
    ? `共有 ${total} 项，这里是前 ${count} 项。其余请用更窄的 selector 读取。`
    : "较长的文字没有读完，请用更窄的 selector（例如 p）读取。";

/**
 * Gives false when nothing appeared, and spreading false adds no field to the answer.
 */
const told = (appeared: string[]) => appeared.length > 0 && { appeared };

/**
 * One note for each outcome of a click. Undefined for a verified one makes `resultOf` leave the
 * note out.
 */
const clickNotes = {
  verified: undefined,
  unknown: "点击已发送，但没有看到页面变化。请用 BrowserObserve 确认，不要直接重复点击。",
  failed: "这个元素现在不能点击，没有点击。请先完成它需要的步骤，再重新观察页面。",
};

/**
 * Lists a tab's state without `find` and `dialog`.
 */
const tabEntry = ({ state: { find: _find, dialog: _dialog, ...entry } }: BrowserTab) => entry;

const clamp = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

/**
 * Gives "" for a blank or missing selector and leaves its meaning to the caller: `scroll` passes
 * it on, `extract` takes a standard one. The length is measured after trimming.
 */
function checkedSelector(selector = "", purpose: string): string {
  const trimmed = selector.trim();
  if (trimmed.length > MOST_SELECTOR) throw new Error(`${purpose} selector 不能超过 1000 个字符。`);
  return trimmed;
}

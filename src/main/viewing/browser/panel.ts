/** What the person does with a page, besides working in it. */
import type { Clipboard, SystemServices, WebPage } from "@riziro/desktop";
import type { BrowserDialogAnswer, BrowserFindRequest, BrowserPanelResult } from "@riziro/shared/messages";
import { lengthOf } from "./actions/fill";
import { endFind, endFindInFile, findInFile, findInPage } from "./page/find";
import type { LivePage } from "./page/live-page";
import type { PagePorts } from "./page/page-ports";
import type { SessionBrowser } from "./sessions/session-browser";
import type { BrowserTab } from "./sessions/tab";

export interface PanelPorts extends Pick<PagePorts, "checkAddress"> {
  clipboard: Pick<Clipboard, "readText">;
  system: Pick<SystemServices, "openExternal">;
  togglePageTranslation(page: WebPage, isTranslated: boolean): Promise<BrowserPanelResult & { texts: number }>;
  /** The tab shows a page of ours around a local file. What somebody looks for is told to no other page. */
  showsFile(tab: BrowserTab): boolean;
  /** Throws until the person knows what agents may do here. */
  assertRiskAcknowledged(): void;
}

/**
 * The tab is what gets acted on; the session takes the trace entries and, for navigation, the mark
 * that the person has used it.
 */
interface Place {
  session: SessionBrowser;
  tab: BrowserTab;
}

/**
 * Exactly 10000 still goes through. Longer text is refused whole, never cut, so no half of it
 * lands in a form.
 */
const MOST_PASTED = 10_000;
/**
 * `leaveFor` takes either a checked address or one of these numbers, so 0 has to stay distinct
 * from a missing value.
 */
const steps = { back: -1, reload: 0, forward: 1 } as const;
const namesOfSteps = { back: "用户后退页面", reload: "用户刷新页面", forward: "用户前进页面" };

export function createPanel(ports: PanelPorts) {
  // Falls back to `otherwise` for an Error with an empty message too, so the panel never shows a
  // blank reason.
  const reason = (error: unknown, otherwise: string) =>
    error instanceof Error && error.message ? error.message : otherwise;

  return {
    async navigate({ session, tab }: Place, address: string): Promise<void> {
      session.isUsedByPerson = true;
      // A refused address throws here, before the `try`, and so leaves no trace entry. From here
      // on only the checked form is used.
      const checked = await ports.checkAddress(address);
      const { host } = new URL(checked);
      try {
        await tab.leaveFor(checked);
        session.trace(tab, "navigate", `已打开 ${host}`);
      } catch (error) {
        session.trace(tab, "navigate", `无法打开 ${host}`, "failed");
        throw error;
      }
      // Stands outside the `try`: should it fail, the trace still says that the address was
      // opened.
      await tab.refresh();
    },

    // Traced as dispatched once `leaveFor` resolves. When that throws, the error reaches the
    // caller without a trace entry, unlike in `navigate`.
    async move({ session, tab }: Place, direction: keyof typeof steps): Promise<void> {
      session.isUsedByPerson = true;
      await tab.leaveFor(steps[direction]);
      session.trace(tab, "navigate", namesOfSteps[direction], "dispatched");
    },

    respond({ tab }: Place, answer: BrowserDialogAnswer): void {
      if (!tab.state.visible) throw new Error("请先打开对应网页面板，再回应网页提示。");
      if (!tab.live) throw new Error("网页对话框已结束。");
      tab.live.dialogs.respond(answer);
    },

    async find({ tab }: Place, request: BrowserFindRequest): Promise<void> {
      const page = await tab.livePage();
      // Cut before it is compared or stored: of 1200 characters the first 1000 count each time, so
      // asking for the next match still recognises the same search.
      const query = request.query.slice(0, 1000);
      if (!query) return end(tab, page);
      const { matchCase = false, next = false, forward = true } = request;
      const known = tab.state.find;
      // `next` alone is not enough. After "cat" without case, a request for the next "cat" with
      // `matchCase` starts a new search.
      const goesOn = next && known?.query === query && known.matchCase === matchCase;
      if (!goesOn) {
        // Must come before the search runs: the check after it accepts a result only if the state
        // holds this same query and case.
        tab.change({ find: { query, matchCase, matches: 0, activeMatchOrdinal: 0, searching: true } });
      }
      const find = ports.showsFile(tab) ? findInFile : findInPage;
      const found = await find(page, { query, matchCase, next: goesOn, forward });
      // Meanwhile the person may have typed on.
      if (tab.state.find?.query === query && tab.state.find.matchCase === matchCase) tab.change({ find: found });
    },
    endFind: async ({ tab }: Place) => (tab.live ? end(tab, tab.live) : undefined),

    async zoom({ tab }: Place, zoomFactor: number): Promise<void> {
      // Keeps the factor from 0.25 to 5: 0.1 becomes 0.25, and 8 becomes 5.
      const factor = Math.min(Math.max(zoomFactor, 0.25), 5);
      await (await tab.livePage()).web.setZoom(factor);
      tab.change({ zoomFactor: factor });
    },

    async translate({ session, tab }: Place): Promise<BrowserPanelResult> {
      // Read before the work starts, since it tells the port which way to toggle and is what a
      // failure reports back.
      const isTranslated = tab.state.translated;
      try {
        const result = await tab.run(({ web }) => ports.togglePageTranslation(web, isTranslated));
        // The count serves only the trace; the caller gets the rest.
        const { texts, ...shown } = result;
        tab.change({ translated: shown.translated });
        if (shown.translated && !shown.error) session.trace(tab, "script", `整页翻译已完成（${texts} 个文本块）`);
        return shown;
      } catch (error) {
        return { translated: isTranslated, error: reason(error, "翻译失败。") };
      }
    },

    // Failures come back as a result with `error` instead of being thrown, and `translated` passes
    // through unchanged.
    async paste({ session, tab }: Place): Promise<BrowserPanelResult> {
      const { translated } = tab.state;
      try {
        const text = await ports.clipboard.readText();
        const length = lengthOf(text);
        if (length === 0) return { translated, error: "系统剪贴板当前没有文本。" };
        if (length > MOST_PASTED) {
          return { translated, error: "剪贴板文本超过 10000 个字符上限，无法一次性粘贴。" };
        }
        await tab.run((page) => page.commands().send("Input.insertText", { text }));
        // The trace gets the length alone, as a clipboard may hold a password.
        session.trace(tab, "press", `面板粘贴 ${length} 个字符（已脱敏）`);
        return { translated };
      } catch (error) {
        console.warn("[受管浏览器] 粘贴失败:", error);
        return { translated, error: reason(error, "粘贴失败。") };
      }
    },

    /** The address is the one that we know, whatever the window thinks that it is. */
    async openInSystem({ tab }: Place): Promise<void> {
      if (!/^https?:/.test(tab.state.url)) throw new Error("只有网页可以在系统浏览器中打开。");
      await ports.system.openExternal(tab.state.url);
    },
  };

  async function end(tab: BrowserTab, page: LivePage): Promise<void> {
    // Cleared before the page is told, so a search still under way finds no matching state and its
    // late result is dropped.
    tab.change({ find: null });
    await (ports.showsFile(tab) ? endFindInFile(page) : endFind(page));
  }
}

/** Where a tab goes, and what people read of that above its page: address, title, and the way back. */
import type { BrowserTabState } from "@riziro/shared/messages";
import type { LivePage } from "../page/live-page";
import { withoutHiddenMarks } from "../hidden-marks";
import type { PagePorts } from "../page/page-ports";

export interface Navigation {
  /** Undefined while it has been nowhere. */
  readonly address: string | undefined;
  /** Its page goes there without us. */
  expect(address: string): void;
  /** Its page is a new one that shows nothing yet. */
  restart(): void;
  load(page: LivePage, address: string, signal?: AbortSignal): Promise<void>;
  /** Back, forward, or the same page once more. */
  go(page: LivePage, step: -1 | 0 | 1, signal?: AbortSignal): Promise<void>;
  /** There is another document, or only a failure. */
  moved(failure: string | undefined): void;
  /** Takes address, title and history over from the page. */
  refresh(page: LivePage): Promise<void>;
}

interface NavigationPorts extends Pick<PagePorts, "whyRefused" | "localFileAt" | "visited"> {
  state(): Readonly<BrowserTabState>;
  change(patch: Partial<BrowserTabState>): void;
}

const LONGEST_TITLE = 200;
const isErrorPage = (address: string) => address.startsWith("chrome-error://");

export function createNavigation({ state, change, ...ports }: NavigationPorts): Navigation {
  let requested: string | undefined;
  /** What the page should show and does not. */
  let missing: string | undefined;
  const explained = (failure: string) => (requested && ports.whyRefused(requested)) || failure;

  const navigation: Navigation = {
    get address() {
      return state().url || requested;
    },
    expect: (address) => void (requested = address),
    restart: () => void (missing = navigation.address),
    async load(page, address, signal) {
      requested = address;
      missing = undefined;
      change({ loading: true, loadError: null, localFile: null });
      try {
        await page.load(address, signal);
      } catch (error) {
        missing = address;
        const loadError = explained(error instanceof Error ? error.message : String(error));
        change({ loading: false, loadError });
        throw error instanceof Error && error.message === loadError ? error : new Error(loadError);
      }
    },
    async go(page, step, signal) {
      if (step === 0 && missing) return navigation.load(page, missing, signal);
      const { send } = page.commands({ signal });
      if (step === 0) await send("Page.reload");
      else {
        const { currentIndex, entries } = await send("Page.getNavigationHistory");
        const entry = entries[currentIndex + step];
        if (!entry || entry.url === "about:blank") {
          throw new Error(`当前标签没有可${step < 0 ? "后退" : "前进"}的导航记录。`);
        }
        await send("Page.navigateToHistoryEntry", { entryId: entry.id });
      }
      change({ loading: true });
    },
    moved(failure) {
      missing = undefined;
      change({ loadError: failure ? explained(failure) : null });
    },
    async refresh(page) {
      const history = await page.web.devtools.send("Page.getNavigationHistory").catch(() => undefined);
      if (!history || page.web.isClosed) return;
      const { currentIndex, entries } = history;
      const { url = "", title: given = "" } = entries[currentIndex] ?? {};
      const title = withoutHiddenMarks(given).slice(0, LONGEST_TITLE);
      if ((!url || url === "about:blank") && !requested) return;
      const isFailure = state().loadError !== null || isErrorPage(url);
      const fileName = ports.localFileAt(url);
      if (fileName !== state().localFile?.name) {
        change({ localFile: fileName === undefined ? null : { name: fileName, readOnly: true } });
      }
      change({
        ...(url && !isErrorPage(url) && { url }),
        title: isFailure ? "页面加载失败" : title || fileName || "未命名页面",
        canGoBack: currentIndex > 0 && entries[currentIndex - 1]?.url !== "about:blank",
        canGoForward: currentIndex < entries.length - 1,
      });
      if (/^https?:/.test(state().url) && !isFailure && fileName === undefined) ports.visited(state());
    },
  };
  return navigation;
}

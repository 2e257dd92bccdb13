/** Where a tab goes, and what people read of that above its page: address, title, and the way back. */
import type { BrowserTabState } from "@riziro/shared/messages";
import type { Protocol } from "devtools-protocol";
import { withoutHiddenMarks } from "../hidden-marks";
import type { LivePage } from "../page/live-page";
import type { PagePorts } from "../page/page-ports";

/** Back, the same page once more, or forward. */
export type Step = -1 | 0 | 1;

export interface Navigation {
  /** Undefined while it has been nowhere. */
  readonly address: string | undefined;
  /** Its page goes there without us. */
  expect(address: string): void;
  load(page: LivePage, address: string, signal?: AbortSignal): Promise<void>;
  go(page: LivePage, step: Step, signal?: AbortSignal): Promise<void>;
  /** Where that would lead. */
  addressAfter(page: LivePage, step: Step): Promise<string>;
  /** The page has begun to load something, or ended. */
  loading(isLoading: boolean): void;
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
const SILENCE_MS = 500;
const isErrorPage = (address: string) => address.startsWith("chrome-error://");

export function createNavigation({ state, change, ...ports }: NavigationPorts): Navigation {
  let requested: string | undefined;
  /** What the page should show and does not. */
  let missing: string | undefined;
  let newsOfLoading = 0;
  const explained = (failure: string) => (requested && ports.whyRefused(requested)) || failure;

  const navigation: Navigation = {
    get address() {
      return state().url || requested;
    },
    expect: (address) => void (requested = address),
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
      const entry = step === 0 ? undefined : await entryAfter(page, step);
      const heard = newsOfLoading;
      change({ loading: true });
      try {
        await (entry ? send("Page.navigateToHistoryEntry", { entryId: entry.id }) : send("Page.reload"));
      } finally {
        // A place in the same document, or a page that the browser has kept, is there without a word.
        setTimeout(() => heard === newsOfLoading && change({ loading: false }), SILENCE_MS);
      }
    },
    loading(loading) {
      newsOfLoading += 1;
      change({ loading });
    },
    addressAfter: async (page, step) => (step === 0 && missing) || (await entryAfter(page, step)).url,
    moved(failure) {
      missing = undefined;
      change({ loadError: failure ? explained(failure) : null });
    },
    async refresh(page) {
      const history = await page.history().catch(() => undefined);
      if (!history || page.web.isClosed) return;
      const { currentIndex, entries } = history;
      const { url = "", title: given = "" } = entries[currentIndex] ?? {};
      const title = withoutHiddenMarks(given).slice(0, LONGEST_TITLE);
      // It comes a moment after the page.
      const untitled = (state().loading && URL.parse(url)?.host) || "未命名页面";
      if ((!url || url === "about:blank") && !requested) return;
      const isFailure = state().loadError !== null || isErrorPage(url);
      const fileName = ports.localFileAt(url);
      if (fileName !== state().localFile?.name) {
        change({ localFile: fileName === undefined ? null : { name: fileName, readOnly: true } });
      }
      change({
        ...(url && !isErrorPage(url) && { url }),
        title: isFailure ? "页面加载失败" : title || fileName || untitled,
        canGoBack: currentIndex > 0 && entries[currentIndex - 1]?.url !== "about:blank",
        canGoForward: currentIndex < entries.length - 1,
      });
      if (/^https?:/.test(state().url) && !isFailure && fileName === undefined) ports.visited(state());
    },
  };
  return navigation;
}

async function entryAfter(page: LivePage, step: Step): Promise<Protocol.Page.NavigationEntry> {
  const { currentIndex, entries } = await page.history();
  const entry = entries[currentIndex + step];
  if (entry && entry.url !== "about:blank") return entry;
  throw new Error(`当前标签没有可${step < 0 ? "后退" : "前进"}的导航记录。`);
}

/** Where a tab goes, and what people read of that above its page: address, title, and the way back. */
import { messageOf } from "@riziro/shared";
import type { BrowserTabState } from "@riziro/shared/messages";
import { withoutHiddenMarks } from "../hidden-marks";
import { StaysError, type LivePage } from "../page/live-page";
import type { PagePorts } from "../page/page-ports";
import { createTrail, type Step } from "./trail";

export interface Navigation {
  /** Undefined while it has been nowhere. */
  readonly address: string | undefined;
  /** The tab's page goes there without us. */
  expect(address: string): void;
  load(page: LivePage, address: string, signal?: AbortSignal): Promise<void>;
  go(page: LivePage, step: Step, signal?: AbortSignal): Promise<void>;
  /** Where that leads, for a tab that gets another page there. */
  leaveFor(goal: string | Step): string;
  /** The page is gone. */
  ended(): void;
  /** The page has begun to load something, or ended. */
  loading(isLoading: boolean): void;
  /** The page has another document, or only a failure. */
  moved(failure: string | undefined): void;
  /** Takes address, title and history over from the page. */
  refresh(page: LivePage): Promise<void>;
}

interface NavigationPorts extends Pick<PagePorts, "sends" | "whyRefused" | "localFileAt" | "visited"> {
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
  const trail = createTrail();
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
      if (!signal) page.web.expectMove();
      try {
        ports.sends(page.web, address);
        await page.load(address, signal);
      } catch (error) {
        if (error instanceof StaysError) {
          change({ loading: false });
          throw error;
        }
        missing = address;
        const loadError = explained(messageOf(error));
        change({ loading: false, loadError });
        throw error instanceof Error && error.message === loadError ? error : new Error(loadError);
      }
    },
    async go(page, step, signal) {
      if (step === 0 && missing) return navigation.load(page, missing, signal);
      const { send } = page.commands({ signal });
      const entry = step === 0 ? undefined : trail.entryAfter(await page.history(), step);
      if (step !== 0 && !entry) {
        try {
          return await navigation.load(page, trail.leaveFor(step), signal);
        } finally {
          trail.begin((await page.history()).currentIndex);
          await navigation.refresh(page);
        }
      }
      if (step === 0 && page.isFormAnswer) {
        return void page.dialogs.ask({
          dialog: {
            type: "resubmit",
            message: "这个页面是提交表单后得到的。重新加载会再提交一次，可能重复下单或付款。",
            origin: URL.parse(state().url)?.origin ?? "",
          },
          answer: ({ accept }) => accept && page.web.devtools.tell("Page.reload"),
        });
      }
      if (!signal) page.web.expectMove();
      const heard = newsOfLoading;
      change({ loading: true });
      if (entry) ports.sends(page.web, entry.url);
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
    leaveFor: (goal) => (goal === 0 ? (missing ?? state().url) : trail.leaveFor(goal)),
    ended: trail.ended,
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
      // The title comes a moment after the page.
      const untitled = (state().loading && URL.parse(url)?.host) || "未命名页面";
      if ((!url || url === "about:blank") && !requested) return;
      if (url === "about:blank" && requested !== url) {
        // The tab's first page has not come: it is still awaited, or somebody has stopped it.
        missing = requested;
        return change({ url: requested!, title: URL.parse(requested!)?.host ?? "" });
      }
      trail.follow(history);
      const isFailure = state().loadError !== null || isErrorPage(url);
      const fileName = ports.localFileAt(url);
      if (fileName !== state().localFile?.name) {
        change({ localFile: fileName === undefined ? null : { name: fileName, readOnly: true } });
      }
      change({
        ...(url && !isErrorPage(url) && { url }),
        title: isFailure ? "页面加载失败" : title || fileName || untitled,
        canGoBack: trail.canGo(-1),
        canGoForward: trail.canGo(1),
      });
      // What has failed stands in the page's history too, also when the next address is on its way already.
      const isThere = !isFailure && url === page.arrivedAt;
      if (/^https?:/.test(url) && isThere && fileName === undefined) ports.visited(state());
    },
  };
  return navigation;
}

/** What new tabs begin with: the person's bookmarks, and the pages that they have seen last. */
import { randomUUID } from "node:crypto";
import type { PageMessages } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import { createJsonDocument } from "@riziro/storage/files";
import { createSoon } from "@riziro/storage/work";
import { isRecord } from "@riziro/shared";
import type { BrowserBookmark, BrowserStartPage } from "@riziro/shared/messages";
import { readPageAddress } from "../network/page-addresses";
import { fetchSiteIcon } from "./site-icon";

interface StartPagePorts {
  path: string;
  http: HttpClient;
  homeUrl(): string;
  setHomeUrl(url: string | undefined): void;
  /** Knows the icons of sites that do not give their own. */
  iconService(): string | undefined;
}

export interface StartPage {
  recordVisit(page: { url: string; title: string }): void;
  /** Takes in what is not here yet of another computer's file. */
  merge(packed: unknown): boolean;
  registerHandlers(messages: PageMessages): void;
  /**
   * Writes a visit that still waits for its delayed save, which would otherwise be lost with the
   * program.
   */
  end(): void;
}

interface Visit {
  url: string;
  title: string;
}
/**
 * What is added here goes to the front of either list, what `merge` takes in goes to the end.
 */
interface Stored {
  bookmarks: BrowserBookmark[];
  history: Visit[];
}

const MOST_VISITS = 100;
const MOST_TEXT = 2000;
/** Searches and maps keep all that the person has chosen in theirs. */
const LONGEST_ADDRESS = 30_000;
const SAVE_AFTER_MS = 1000;

export function createStartPage({ path, http, homeUrl, setHomeUrl, iconService }: StartPagePorts): StartPage {
  const document = createJsonDocument<Stored>({
    path,
    parse: formStored,
    initial: () => ({ bookmarks: [], history: [] }),
  });
  let loaded: Stored | undefined;
  /** Pages change their title again and again while they load. */
  const saveSoon = createSoon("[起始页] 保存访问记录", () => change({}), SAVE_AFTER_MS);

  // The file is read at the first use only. From then on `loaded` counts, and what others write to
  // the file is not seen.
  const data = () => (loaded ??= document.read().value);
  const shown = (): BrowserStartPage => {
    const { bookmarks, history } = data();
    return { homeUrl: homeUrl(), bookmarks, recentHistory: history };
  };

  // Writes before it sets `loaded`, so a write that throws leaves memory as it was. With `{}` it
  // saves the visits that `recordVisit` has put in memory only.
  function change(changes: Partial<Stored>): void {
    const next = { ...data(), ...changes };
    document.write(next);
    loaded = next;
  }

  // Leaves the list as it is when no bookmark has that address, as when it was removed while its
  // icon was on the way.
  const changeBookmark = (url: string, changes: Partial<BrowserBookmark>) =>
    change({ bookmarks: data().bookmarks.map((each) => (each.url === url ? { ...each, ...changes } : each)) });

  function addBookmark(given: { title: string; url: string; favicon?: string }): void {
    const url = requireText(given.url, LONGEST_ADDRESS).trim();
    const title = requireText(given.title).trim();
    const favicon = isPicture(given.favicon) ? given.favicon : "";
    // Throws for an address such as `file:` before anything is stored. Only the icon search uses
    // `href`; the bookmark keeps the address as it was given, without outer spaces.
    const { href } = readPageAddress(url);
    const { bookmarks } = data();
    if (bookmarks.some((each) => each.url === url)) {
      // Empty values are left out, so adding a known address again with the title "" keeps its old
      // name and icon.
      return changeBookmark(url, { ...(title && { title }), ...(favicon && { favicon }) });
    }
    const bookmark = { id: randomUUID(), title: title || "未命名站点", url, favicon, createdAt: Date.now() };
    change({ bookmarks: [bookmark, ...bookmarks] });
    if (favicon) return;
    // Nobody waits for the icon: the bookmark is stored and shown without it first, and a slow
    // site holds nothing up.
    fetchSiteIcon(http, href, iconService()).then(
      (icon) => icon && changeBookmark(url, { favicon: icon }),
      (error: unknown) => console.warn("[起始页] 保存站点图标失败:", error),
    );
  }

  return {
    recordVisit({ url, title }) {
      const { bookmarks, history } = data();
      const [last] = history;
      // A longer address is left out, since a cut one would lead elsewhere, while a longer title
      // is merely cut. The same newest visit told twice needs no save.
      if (url.length > MOST_TEXT || (last?.url === url && last.title === title)) return;
      const others = history.filter((visit) => visit.url !== url);
      const visit = { url, title: title.slice(0, MOST_TEXT) };
      loaded = { bookmarks, history: [visit, ...others].slice(0, MOST_VISITS) };
      saveSoon();
    },

    merge(packed) {
      const foreign = formStored(packed);
      const { bookmarks, history } = data();
      const isNewIn = (known: readonly { url: string }[]) => (one: { url: string }) =>
        URL.canParse(one.url) && /^https?:/i.test(one.url) && !known.some(({ url }) => url === one.url);
      // `formStored` has checked only title and address, so the picture is checked here before it
      // is kept.
      const marks = foreign.bookmarks.filter(isNewIn(bookmarks)).map((mark) => ({
        ...mark,
        favicon: isPicture(mark.favicon) ? mark.favicon : "",
      }));
      // Own visits come first: with 97 of them only 3 foreign ones fit, with 100 none.
      const visits = foreign.history.filter(isNewIn(history)).slice(0, MOST_VISITS - history.length);
      if (marks.length + visits.length === 0) return false;
      change({ bookmarks: [...bookmarks, ...marks], history: [...history, ...visits] });
      return true;
    },

    registerHandlers(messages) {
      messages.handle("agent:get-browser-start-page", shown);
      messages.handle("agent:add-browser-bookmark", (_, bookmark) => {
        addBookmark(bookmark);
        return shown();
      });
      messages.handle("agent:remove-browser-bookmark", (_, id) => {
        change({ bookmarks: data().bookmarks.filter((bookmark) => bookmark.id !== id) });
        return shown();
      });
      messages.handle("agent:update-browser-home-url", (_, url) =>
        setHomeUrl(requireText(url).trim() === "" ? undefined : readPageAddress(url).href),
      );
      // A delayed save that still waits does not bring the visits back, because it writes what is
      // in memory by then.
      messages.handle("agent:clear-browser-history", () => change({ history: [] }));
    },

    end: saveSoon.now,
  };
}

function requireText(value: unknown, most = MOST_TEXT): string {
  if (typeof value !== "string" || value.length > most) throw new Error("请求的参数无效");
  return value;
}

/**
 * An icon of 256 KiB, the most that `fetchSiteIcon` asks for, becomes 349,528 characters of base64
 * and so stays below the limit.
 */
const isPicture = (value: unknown): value is string =>
  typeof value === "string" && value.length < 500_000 && /^data:image\/[\w.+-]+;base64,[\w+/]+=*$/.test(value);

/**
 * Throws only when the whole is no record. A missing list becomes empty, and an entry without a
 * text as title and address is dropped while its neighbours stay.
 */
function formStored(stored: unknown): Stored {
  if (!isRecord(stored)) throw new Error("no start page");
  const listOf = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);
  const isPage = ({ title, url }: Record<string, unknown>) => typeof title === "string" && typeof url === "string";
  return {
    bookmarks: listOf(stored["bookmarks"]).filter(isPage) as unknown as BrowserBookmark[],
    history: listOf(stored["history"]).filter(isPage) as unknown as Visit[],
  };
}

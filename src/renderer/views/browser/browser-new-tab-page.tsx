/*
 * Draws the start page: a field for an address or search words, then bookmarks and recent pages
 * where there are some. Only the typed text is state here; the lists and what is done to them come
 * in through props. Whatever is typed or clicked leaves through onNavigate, and making an address
 * out of typed words is left to the receiver. Addresses are made readable for display only, so a
 * click passes on the stored one.
 */
import type { BrowserStartPage } from "@riziro/shared/messages";
import { Bookmark, Clock, Globe, Search, Trash2, X } from "lucide-react";
import { useRef, useState } from "react";
import { isTooComplexInline } from "../../attachments";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { TextField } from "../../ui/text-field";
import { Tooltip } from "../../ui/tooltip";
import { readableAddress } from "./address-text";

/**
 * The two optional handlers also decide what is drawn: without a handler its button is missing, so
 * the page can be shown with lists that cannot be changed.
 */
interface BrowserNewTabPageProps {
  /** Whoever has just opened the page is about to type. */
  autoFocus: boolean;
  /**
   * Bookmarks are keyed by id, so two of them may share an address. Recent pages are keyed by url,
   * so each url may stand in that list only once. A bookmark without an icon, or with one too
   * complex to show inline, gets a globe.
   */
  state: Pick<BrowserStartPage, "bookmarks" | "recentHistory">;
  /** Of what has been typed, or of a bookmark. */
  onNavigate(address: string): void;
  /**
   * Gets the id and not the address, so that of two bookmarks for the same page just the chosen
   * one is meant.
   */
  onRemoveBookmark?(id: string): void;
  /**
   * Called at once on the click, with no question before it. Whoever wants one has to ask it in
   * the handler.
   */
  onClearHistory?(): void;
}

/** Where a page begins that has no address yet. */
export function BrowserNewTabPage({
  autoFocus,
  state: { bookmarks, recentHistory },
  onNavigate,
  onRemoveBookmark,
  onClearHistory,
}: BrowserNewTabPageProps) {
  // Kept exactly as typed, spaces included, since the field shows this value. It is not emptied on
  // submit.
  const [typed, setTyped] = useState("");
  // Needed only to take the focus out of the field on submit.
  const field = useRef<HTMLInputElement>(null);
  // Decides on the hint at the bottom. One bookmark without any history is enough to hide it, and
  // then only the bookmark section shows.
  const isEmpty = bookmarks.length === 0 && recentHistory.length === 0;
  return (
    <div className="@container h-full overflow-y-auto">
      <div className="mx-auto flex max-w-160 flex-col gap-6 px-6 py-10">
        <header>
          <h1 className="text-title font-medium">新标签页</h1>
          <p className="text-muted-foreground">输入网址或搜索词开始浏览</p>
        </header>
        <form
          onSubmit={(event) => {
            // Without this the form would be submitted by the browser engine itself, which loads
            // the program's own window anew.
            event.preventDefault();
            // Three spaces trim to nothing, so Enter does nothing and the field keeps the focus.
            if (!typed.trim()) return;
            // From now on keys are for the page: Escape stops it.
            field.current!.blur();
            // Handed on untrimmed: the check above trims only for itself.
            onNavigate(typed);
          }}
        >
          <TextField
            ref={field}
            aria-label="搜索或输入网址"
            autoFocus={autoFocus}
            placeholder="输入网址，或搜索关键词"
            icon={<Search />}
            value={typed}
            onChange={setTyped}
          />
        </form>
        {bookmarks.length > 0 && (
          <section className="flex flex-col gap-2">
            <h2 className="flex items-center gap-1.5 text-muted-foreground">
              <Bookmark aria-hidden className="size-4" /> 书签
            </h2>
            <ul className="grid grid-cols-3 gap-2 @md:grid-cols-4 @xl:grid-cols-5">
              {bookmarks.map(({ id, title, url, favicon }) => (
                <li key={id} className="group relative">
                  <Tooltip side="bottom" text={readableAddress(url)}>
                    <button
                      type="button"
                      aria-label={`打开书签 ${title}`}
                      onClick={() => url && onNavigate(url)}
                      className="flex size-full flex-col items-center gap-2 rounded-md p-3 transition-colors hover:bg-hover active:bg-pressed"
                    >
                      {favicon && !isTooComplexInline(favicon) ? (
                        <img src={favicon} alt="" className="size-6" />
                      ) : (
                        <Globe aria-hidden className="size-6 text-muted-foreground" />
                      )}
                      <span className="line-clamp-2 text-center text-caption wrap-anywhere">{title}</span>
                    </button>
                  </Tooltip>
                  {onRemoveBookmark && (
                    <span className="absolute top-0.5 right-0.5 opacity-0 group-hover:opacity-100 focus-within:opacity-100">
                      <IconButton
                        size="small"
                        label={`删除书签 ${title}`}
                        icon={<X />}
                        onClick={() => onRemoveBookmark(id)}
                      />
                    </span>
                  )}
                </li>
              ))}
            </ul>
          </section>
        )}
        {recentHistory.length > 0 && (
          <section className="flex flex-col gap-1">
            <div className="flex items-center">
              <h2 className="flex flex-1 items-center gap-1.5 text-muted-foreground">
                <Clock aria-hidden className="size-4" /> 最近访问
              </h2>
              {onClearHistory && (
                <Button kind="quiet" size="small" icon={<Trash2 />} onClick={onClearHistory}>
                  清空
                </Button>
              )}
            </div>
            {/* In line with the heading: what is hovered reaches beyond it. */}
            <ul className="-mx-2">
              {recentHistory.map(({ title, url }) => (
                <li key={url}>
                  <button
                    type="button"
                    aria-label={`打开 ${title}`}
                    onClick={() => onNavigate(url)}
                    className="flex w-full flex-col rounded-md px-2 py-1.5 text-left transition-colors hover:bg-hover active:bg-pressed"
                  >
                    <span className="max-w-full truncate">{title}</span>
                    <span className="max-w-full truncate text-caption text-muted-foreground">
                      {readableAddress(url)}
                    </span>
                  </button>
                </li>
              ))}
            </ul>
          </section>
        )}
        {isEmpty && (
          <p className="text-muted-foreground">
            浏览过程中点击地址栏的星形按钮收藏页面
            <br />
            书签和最近访问会保存在本机
          </p>
        )}
      </div>
    </div>
  );
}

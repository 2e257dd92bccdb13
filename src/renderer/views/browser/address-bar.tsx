/*
 * Shows the address of the current page in a form and turns what is typed, chosen or clicked there
 * into calls to its owner. Text being typed lives here and hides the page's address until it is
 * dropped by Escape or by leaving the field. Submitting opens that text, while an untouched field
 * reloads the page. Suggestions come from bookmarks and history, and picking one takes the same
 * path as typed text.
 */
import type { BrowserBookmark, BrowserStartPage } from "@riziro/shared/messages";
import { ArrowLeft, ArrowRight, RotateCw, Star, X } from "lucide-react";
import { useMemo, useState, type ReactNode, type RefObject } from "react";
import { shortcutOf } from "../../state/keys";
import { BusyLine } from "../../ui/busy-line";
import { Button } from "../../ui/button";
import { Combobox } from "../../ui/combobox";
import { IconButton } from "../../ui/icon-button";
import type { Option } from "../../ui/option";
import { Tooltip } from "../../ui/tooltip";
import { readableAddress } from "./address-text";
import type { BrowserCommands } from "./browser-commands";
import { isWebPage, type BrowserPageState } from "./browser-page-state";
import type { PageMoves } from "./page-moves";

interface AddressBarProps {
  state: BrowserPageState;
  isLoading: boolean;
  commands: BrowserCommands;
  inputRef: RefObject<HTMLInputElement | null>;
  /** What is being opened, or could not be. */
  opened: string | undefined;
  /** What the person has opened before. */
  known: Pick<BrowserStartPage, "bookmarks" | "recentHistory">;
  /**
   * `back` or `forward` is missing when there is nowhere to go, which disables its button.
   */
  moves: PageMoves;
  onOpen(typed: string): void;
  /** The keys are meant for the page again. */
  onLeave(): void;
  /** With the bookmark that the page has already. */
  onBookmark(known: BrowserBookmark | undefined): void;
  /** What else can be done here. */
  children: ReactNode;
}

/** Where the page is, and where it can go. */
export function AddressBar({
  state,
  isLoading,
  commands,
  inputRef,
  opened,
  known,
  moves: { back, forward, reload },
  children,
  ...on
}: AddressBarProps) {
  /** Null while nobody types: then the address is that of the page. */
  const [typed, setTyped] = useState<string | null>(null);
  // What is being opened goes first, so a page that is still on its way, or has failed, shows the
  // address asked for rather than the previous one. A local file shows its name.
  const address = opened ?? state.localFile?.name ?? state.url;
  const { bookmarks, recentHistory } = known;
  // Depends on the two lists and not on `known`, so a new wrapper around the same lists does not
  // build the suggestions again.
  const suggestions = useMemo(() => suggestionsOf({ bookmarks, recentHistory }), [bookmarks, recentHistory]);
  const bookmark = bookmarks.find(({ url }) => url === state.url);
  const hasPage = state.url !== "";
  const resetZoom = shortcutOf("browser-zoom-reset");
  // While something else is being opened, or after a failed load, `state.url` need not be what the
  // field shows, so no star is offered.
  const canBookmark = isWebPage(state) && opened === undefined && !state.loadError;

  function open(wanted: string): void {
    on.onOpen(wanted);
    on.onLeave();
  }
  return (
    <form
      className="relative flex shrink-0 items-center gap-0.5 border-b border-border px-1.5 py-1"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and navigate the app's own page
        // away.
        event.preventDefault();
        // Null means untouched, not empty: a field that somebody has cleared holds "" and goes to
        // `open`, not to `reload`.
        if (typed !== null) return open(typed);
        if (hasPage || opened) reload();
        on.onLeave();
      }}
    >
      <IconButton label="后退" icon={<ArrowLeft />} disabled={!back} onClick={back} />
      <IconButton label="前进" icon={<ArrowRight />} disabled={!forward} onClick={forward} />
      {isLoading ? (
        <IconButton label="停止加载" icon={<X />} onClick={() => void commands.stop()} />
      ) : (
        <IconButton label="刷新" icon={<RotateCw />} disabled={!hasPage && !opened} onClick={reload} />
      )}
      <div className="mx-1 min-w-0 flex-1">
        <Combobox
          isQuiet
          suggestions={suggestions}
          onChoose={open}
          inputRef={inputRef}
          aria-label="网址"
          placeholder="输入网址，或搜索关键词"
          inputMode="url"
          value={typed ?? readableAddress(address)}
          onChange={setTyped}
          onFocus={(event) => event.currentTarget.select()}
          onKeyDown={(event) => {
            // During composition Escape belongs to the input method. Otherwise the first press
            // drops the typed text and the next one, with nothing typed, leaves the field.
            if (event.key !== "Escape" || event.nativeEvent.isComposing) return;
            event.stopPropagation();
            if (typed === null) on.onLeave();
            else setTyped(null);
          }}
          onBlur={() => setTyped(null)}
          trailing={
            <>
              {state.zoomFactor !== 1 && (
                <Tooltip text={[resetZoom.name, resetZoom.text].join(" ")}>
                  <Button kind="quiet" size="small" onClick={() => void commands.zoom(1)}>
                    {Math.round(state.zoomFactor * 100)}%
                  </Button>
                </Tooltip>
              )}
              {canBookmark && (
                <IconButton
                  size="small"
                  label={bookmark ? "取消收藏" : "收藏此页"}
                  icon={<Star className={bookmark ? "fill-current" : ""} />}
                  onClick={() => on.onBookmark(bookmark)}
                />
              )}
            </>
          }
        />
      </div>
      {children}
      {isLoading && <BusyLine />}
    </form>
  );
}

/** Bookmarks first, each page once. */
function suggestionsOf({ bookmarks, recentHistory }: AddressBarProps["known"]): readonly Option[] {
  // Compares exact addresses. With a bookmark for A and a history of A and B, the list is A, B,
  // and A carries the bookmark's title.
  const visited = recentHistory.filter(({ url }) => !bookmarks.some((bookmark) => bookmark.url === url));
  return [...bookmarks, ...visited].map(({ title, url }) => ({
    value: url,
    label: title,
    description: readableAddress(url),
  }));
}

/*
 * Puts a page together with its address bar, find bar, notices and dialog, and binds them to the
 * same commands. The host's state and the address now being opened decide what fills the middle:
 * the page, the start page or a failure. Back, forward and reload are worked out once and shared
 * by bar, keys and mouse buttons. Until the risk is acknowledged, a notice takes the place of
 * everything and the shortcuts are off.
 */
import type { BrowserTabRef } from "@riziro/shared/messages";
import { useStore } from "jotai";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { hasWritten } from "../../lib/hands";
import { useAction } from "../../lib/use-action";
import { browserTabIdFor, openSessionBrowserTab } from "../../state";
import { focusTabView, isEditable, useShortcut } from "../../state/keys";
import { useAppSetting } from "../../state/settings/app-settings";
import { quoteFile } from "../../timeline";
import { AddressBar } from "./address-bar";
import { AgentActivity } from "./agent-activity";
import { browserCommands } from "./browser-commands";
import { BrowserFindBar } from "./browser-find-bar";
import { BrowserMenu } from "./browser-menu";
import { BrowserNewTabPage } from "./browser-new-tab-page";
import type { BrowserPageState } from "./browser-page-state";
import { BrowserScriptDialog } from "./browser-script-dialog";
import { DownloadLines } from "./download-lines";
import { LoadFailure } from "./load-failure";
import { OfflineNotice } from "./offline-notice";
import { sideButtons, usePageKeys, type PageMoves } from "./page-moves";
import { RiskNotice } from "./risk-notice";
import { ShownPage } from "./shown-page";
import { useOpenAddress } from "./use-open-address";
import { useStartPage } from "./use-start-page";
import { nextZoom } from "./zoom-steps";

interface BrowserSurfaceProps {
  page: BrowserTabRef;
  state: BrowserPageState;
  /** Missing while the page comes to life. */
  ticket: string | undefined;
  /**
   * Concerns the view of the page alone. Shortcuts and focus go by isActive.
   */
  isShown: boolean;
  /** Keys are meant for it. */
  isActive: boolean;
}

/**
 * How long a factor that was just sent counts for more than the one in the state.
 */
const ZOOM_NEWS_MS = 1000;

/** A page with everything around it. What lies over the page leaves that as it is. */
export function BrowserSurface({ page, state, ticket, isShown, isActive }: BrowserSurfaceProps) {
  const store = useStore();
  // Compared with true, so a setting that has no value yet counts as not acknowledged.
  const isAllowed = useAppSetting("browserRiskAcknowledged") === true;
  const { sessionId, tabId } = page;
  const commands = browserCommands(page);
  const surface = useRef<HTMLDivElement>(null);
  const address = useRef<HTMLInputElement>(null);
  const findField = useRef<HTMLInputElement>(null);
  const [isFinding, setIsFinding] = useState(false);
  const startPage = useStartPage(state);
  const { open, address: opened, failure: refusal, forget, searchFor } = useOpenAddress(page, state.url);
  // A refusal is newer than what the page last reported, so it goes first.
  const failure = refusal ?? state.loadError;
  /** The page has not even tried to go there. */
  const isRefused = refusal !== undefined && refusal !== state.loadError;
  const { localFile } = state;
  // What is selected in any other file waits in the composer already.
  const isOwnWebPage = /\.html?$/i.test(localFile?.name ?? "");
  // A failure takes the view away, while a dialog only lies over it. That is why the dialog has no
  // part in this condition.
  const hasView = ticket !== undefined && state.url !== "" && !failure;
  // An address on its way counts as loading before the host says so; otherwise stop would not work
  // in that gap.
  const isLoading = state.loading || (opened !== undefined && !failure);
  /** The start page stays until there is a page to show in its place. */
  const isStartPage = state.url === "" && !failure && (opened !== undefined || !isLoading);
  // Without a url it opens an empty page, as the menu does. Links and searches from the page hand
  // one in.
  const newPage = useAction("没能打开新页面", (url?: string) => openSessionBrowserTab(store, sessionId, { url }));

  // After a refusal the page is still where it was. Someone on page A who was refused B gets A
  // back by dropping the refusal; a real step back would go past A.
  const goBack = () => (isRefused ? forget() : void commands.back());
  // A move that is undefined is not available. Back is offered after a refusal even when the page
  // has no history.
  const moves: PageMoves = {
    back: state.canGoBack || isRefused ? goBack : undefined,
    forward: state.canGoForward ? () => void commands.forward() : undefined,
    // After a refusal this tries the refused address again, since a plain reload would only load
    // the page from before. The retry button of the failure uses it too.
    reload: () => void (isRefused && opened ? open(opened) : commands.reload()),
  };
  /** The host tells of a new size a moment later. Until then quick steps go on from the last one. */
  const lastZoom = useRef({ factor: 1, at: -Infinity });
  function zoomTo(factor: number): void {
    // Noted before sending, so that a step right after this one already finds it.
    lastZoom.current = { factor, at: performance.now() };
    void commands.zoom(factor);
  }
  function zoom(direction: 1 | -1): void {
    const { factor, at } = lastZoom.current;
    // With steps at 0, 200 and 1500 ms, the second goes on from the first one's factor, because
    // 200 is below 1000. The third comes 1300 ms after the second and trusts the state again. The
    // starting time of minus infinity sends the very first step to the state.
    zoomTo(nextZoom(performance.now() - at < ZOOM_NEWS_MS ? factor : state.zoomFactor, direction));
  }
  function endFind(): void {
    // The field that had the keys goes away with the bar, so the page has to be given them.
    setIsFinding(false);
    void commands.endFind();
    enterPage();
  }
  const enterPage = () => focusTabView(browserTabIdFor(sessionId, tabId));
  // Without a view there is nothing to enter, so the address field just lets go of the focus.
  const leaveBar = () => (hasView ? enterPage() : address.current?.blur());
  /** Whoever has opened it, or has answered it, goes on in it: until now only something around it had the focus. */
  const takeKeys = useEffectEvent(() => {
    // An element also contains itself, so this holds when the focus is on the surface or on
    // something around it, such as the body. Focus in a field inside the surface does not count
    // and stays.
    if (isActive && !hasWritten() && document.activeElement?.contains(surface.current)) enterPage();
  });
  // Turns true when a view appears and again when a dialog over it has gone, and these are the
  // moments to take the keys.
  const isFree = hasView && !state.dialog;
  useEffect(() => {
    // The effect event reads the newest props without being a dependency, so a mere change of
    // isActive moves no focus.
    if (isFree) takeKeys();
  }, [isFree]);

  const shortcuts = { isActive: isActive && isAllowed };
  usePageKeys(shortcuts.isActive, moves);
  useShortcut("browser-reload", moves.reload, shortcuts);
  useShortcut("browser-zoom-in", () => zoom(1), shortcuts);
  useShortcut("browser-zoom-out", () => zoom(-1), shortcuts);
  useShortcut("browser-zoom-reset", () => zoomTo(1), shortcuts);
  // An open find bar is closed first; only the next press stops the loading. With neither to end,
  // the shortcut is off.
  useShortcut("browser-stop", () => (isFinding ? endFind() : void commands.stop()), {
    isActive: shortcuts.isActive && (isFinding || isLoading),
  });
  // Pressed again, it selects the old query so that typing replaces it. Where no page is shown,
  // the bar stays closed.
  useShortcut("file-find", () => (isFinding ? findField.current?.select() : setIsFinding(hasView)), {
    ...shortcuts,
    exclusive: true,
  });
  // The array only puts two calls into one expression; its value is not used.
  useShortcut("focus-input", () => [address.current?.focus(), address.current?.select()], {
    ...shortcuts,
    exclusive: true,
  });

  /** Whoever writes to the agent goes on writing, and what was meant for a page that has gone is no address. */
  const takesFocus = isActive && !hasWritten() && !isEditable(document.activeElement);
  // Has to stay below all hooks, since React needs the same hooks in the same order on each
  // render, whether or not the risk is acknowledged.
  if (!isAllowed) return <RiskNotice autoFocus={takesFocus} />;
  return (
    <div
      ref={surface}
      data-riziro-navigation-region="work"
      data-own-keys="c v x a z y"
      className="flex h-full flex-col outline-none"
    >
      <AddressBar
        state={state}
        isLoading={isLoading}
        commands={commands}
        moves={moves}
        inputRef={address}
        opened={opened}
        known={startPage}
        onOpen={open}
        onLeave={leaveBar}
        onBookmark={(known) => (known ? startPage.remove(known.id) : startPage.add(state.title, state.url))}
      >
        <BrowserMenu
          state={state}
          commands={commands}
          onNewPage={() => newPage.run()}
          onFind={() => setIsFinding(true)}
          onZoom={zoom}
          onLeave={leaveBar}
        />
      </AddressBar>
      {isFinding && (
        <BrowserFindBar
          state={state.find ?? null}
          inputRef={findField}
          onFind={(...search) => void commands.find(...search)}
          onClose={endFind}
        />
      )}
      {isOwnWebPage && state.lacks && <OfflineNotice lacks={state.lacks} commands={commands} />}
      <div data-page-entrance className="relative min-h-0 flex-1" {...sideButtons(moves)}>
        {hasView && (
          <ShownPage
            ticket={ticket}
            address={state.url}
            isShown={isShown}
            isWaiting={state.dialog != null}
            commands={commands}
            moves={moves}
            onZoom={zoom}
            onOpen={newPage.run}
            onQuote={isOwnWebPage ? (text) => quoteFile(store, sessionId, localFile!.name, text) : undefined}
            onSearch={(text) => newPage.run(searchFor(text))}
          />
        )}
        {isStartPage && (
          <BrowserNewTabPage
            autoFocus={takesFocus}
            state={startPage}
            onNavigate={open}
            onRemoveBookmark={startPage.remove}
            onClearHistory={startPage.clearHistory}
          />
        )}
        {failure && (
          <LoadFailure
            reason={failure}
            isBusy={state.loading}
            onRetry={moves.reload}
            onOpenOutside={isRefused ? undefined : () => void commands.openInSystem()}
          />
        )}
        {state.dialog && (
          <BrowserScriptDialog key={state.dialog.id} dialog={state.dialog} onRespond={commands.respond} />
        )}
      </div>
      {state.isFront && <DownloadLines sessionId={sessionId} />}
      <AgentActivity sessionId={sessionId} tabId={tabId} state={state} />
    </div>
  );
}

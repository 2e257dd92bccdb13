import { useAtomValue } from "jotai";
import { ArrowLeft, ArrowRight, RotateCw } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { browserGuestsAtom, browserSessionStatesAtom, guestKeyOf, shownTabIdsAtom } from "../../state";
import { IconButton } from "../../ui/icon-button";
import { TextField } from "../../ui/text-field";
import { WebView } from "../../web-view";
import { browserPageState } from "./browser-page-state";

interface BrowserTabContentProps {
  /** Of the tab in this window. */
  tabId: string;
  sessionId: string;
  browserTabId: string;
}

/** A page of the web in the browser that person and agent share. */
export function BrowserTabContent({ tabId, sessionId, browserTabId }: BrowserTabContentProps) {
  const state = browserPageState(useAtomValue(browserSessionStatesAtom).get(sessionId), browserTabId);
  const ticket = useAtomValue(browserGuestsAtom).get(guestKeyOf({ sessionId, tabId: browserTabId }));
  const isShown = useAtomValue(shownTabIdsAtom).includes(tabId);
  const [typed, setTyped] = useState<string | null>(null);
  const open = useAction("没能打开网页", async (url: string) => {
    await desktopAPI.navigateAgentBrowser({ sessionId, tabId: browserTabId, url });
  });
  const back = useAction("没能后退", async () => void (await desktopAPI.goBackAgentBrowser(sessionId, browserTabId)));
  const forward = useAction("没能前进", async () => {
    await desktopAPI.goForwardAgentBrowser(sessionId, browserTabId);
  });
  const reload = useAction("没能刷新", async () => {
    await desktopAPI.reloadAgentBrowser(sessionId, browserTabId);
  });
  if (!state) return null;

  return (
    <div className="flex h-full flex-col">
      <form
        className="flex shrink-0 items-center gap-1 border-b border-border p-1.5"
        onSubmit={(event) => {
          event.preventDefault();
          if (typed) open.run(typed);
          setTyped(null);
        }}
      >
        <IconButton label="后退" icon={<ArrowLeft />} disabled={!state.canGoBack} onClick={back.run} />
        <IconButton label="前进" icon={<ArrowRight />} disabled={!state.canGoForward} onClick={forward.run} />
        <IconButton label="刷新" icon={<RotateCw />} onClick={reload.run} />
        <div className="min-w-0 flex-1">
          <TextField aria-label="网址" value={typed ?? state.url} onChange={setTyped} />
        </div>
      </form>
      {ticket && <WebView ticket={ticket} isShown={isShown} className="min-h-0 flex-1" />}
    </div>
  );
}

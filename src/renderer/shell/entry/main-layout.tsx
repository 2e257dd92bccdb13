/*
 * Lays out the main window: a bar on top, then the sidebar with either a full page or the tabs
 * beside it. The value of activeMainViewAtom decides between these two. TabViews stands outside
 * that choice, so going from a page to the tabs does not unmount it. Tabs reports its own width to
 * the store, and OpenTab picks what fills the tab area: the active tab, nothing during loading, a
 * notice with a retry, or the welcome view.
 */
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { Suspense, useEffect, useLayoutEffect, useRef } from "react";
import { useDictationKeys } from "../../controls/voice-input-button";
import { disableDraggingForPen } from "../../lib/pen-guard";
import { useAction } from "../../lib/use-action";
import { Settings } from "../../settings/dialog/settings";
import { StatusNotice } from "../../ui/status-notice";
import { HeldTurn } from "../core-switcher/held-turn";
import { CoreAwayBar } from "../core-switcher/core-away-bar";
import { Sidebar } from "../sidebar";
import {
  activeMainViewAtom,
  activeTabIdAtom,
  fitTabsInto,
  followFocus,
  openBrowserTabInFront,
  sessionRefreshTriggerAtom,
  sessionRestoreStatusAtom,
  toggleTerminal,
} from "../../state";
import { ownerAtom } from "../../state/core-target/core-target-atoms";
import { isTurningAtom } from "../../state/core-target/leave-target";
import { useShortcut } from "../../state/keys";
import { mainViews } from "../../views/main-views";
import { PlanningReminderStack } from "../../views/planning/reminders/reminder-stack";
import { MainSurface, RightSurface, TabBar, TabViews } from "../tabs";
import { WelcomeView } from "./welcome-view";

/** What stands beside the sidebar. */
const room =
  "min-w-0 flex-1 modern:my-2 modern:mr-2 modern:overflow-clip modern:rounded-lg modern:bg-card modern:shadow-raised modern:ring-1 modern:ring-border";

export function MainLayout() {
  const mainView = useAtomValue(activeMainViewAtom);
  // Undefined for any value that is not the id of a main view, and that is what brings up the
  // tabs.
  const page = mainViews.find(({ id }) => id === mainView);
  const owner = useAtomValue(ownerAtom);
  // While this is true the page is inert: it stays in view but takes neither clicks nor focus.
  const isTurning = useAtomValue(isTurningAtom);
  const store = useStore();
  useEffect(disableDraggingForPen, []);
  useDictationKeys();
  useShortcut("toggle-terminal", () => toggleTerminal(store));
  useShortcut("browser-new-page", useAction("没能打开浏览器", () => openBrowserTabInFront(store)).run);
  return (
    <div className="flex h-full flex-col">
      <CoreAwayBar />
      <div className="flex min-h-0 flex-1">
        <Sidebar />
        {page ? (
          <main inert={isTurning} className={`${room} bg-card`}>
            {/* What stands there belongs to one owner, and would be saved to the next. */}
            <Suspense key={owner}>
              <page.Page />
            </Suspense>
          </main>
        ) : (
          <Tabs />
        )}
        <TabViews />
      </div>
      <Settings />
      <PlanningReminderStack />
      <HeldTurn />
    </div>
  );
}

/** The tab bar, and below it the open tab with the work beside it. */
function Tabs() {
  const store = useStore();
  const box = useRef<HTMLDivElement>(null);
  // followFocus returns its own cleanup, which the effect passes on to React.
  useEffect(() => followFocus(store), [store]);
  // Before the first picture: what stands where depends on it.
  useLayoutEffect(() => {
    // The ref is filled here: React attaches refs before it runs layout effects, and the observer
    // is disconnected on unmount.
    const measure = () => fitTabsInto(store, box.current!.clientWidth);
    const sizes = new ResizeObserver(measure);
    sizes.observe(box.current!);
    // The observer reports for the first time only after this effect. Measuring directly puts the
    // width into the store now, so the render that follows from it still comes before the paint.
    measure();
    return () => sizes.disconnect();
  }, [store]);
  return (
    <div ref={box} className={`${room} flex flex-col`}>
      <TabBar />
      <div className="flex min-h-0 flex-1">
        <main className="min-w-0 flex-1 bg-card">
          <OpenTab />
        </main>
        <RightSurface />
      </div>
    </div>
  );
}

function OpenTab() {
  const status = useAtomValue(sessionRestoreStatusAtom);
  const activeTabId = useAtomValue(activeTabIdAtom);
  const refresh = useSetAtom(sessionRefreshTriggerAtom);

  // Asked before the status, so an open tab stays in view while the session list loads again or
  // fails.
  if (activeTabId) return <MainSurface activeTabId={activeTabId} />;
  // The tabs are there in a moment.
  if (status === "loading") return null;
  // The retry raises a counter. The number itself says nothing here; that it changes is what the
  // atom's readers notice.
  if (status === "error") {
    return <StatusNotice message="会话列表加载失败" onRetry={() => refresh((count) => count + 1)} />;
  }
  return <WelcomeView />;
}

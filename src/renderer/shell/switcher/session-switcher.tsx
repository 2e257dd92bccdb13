/*
 * Listens on the whole window for Ctrl+Tab and keeps the id of the highlighted session; null means
 * that the list is closed. Each Tab moves the highlight through the candidates, and letting go of
 * Ctrl or clicking a row opens the session, while Escape or leaving the window closes the list
 * without a change. Nothing is activated before that, so the order of use stays put while the user
 * steps through it.
 */
import { useAtomValue, useStore } from "jotai";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { floatingSurface } from "../../ui/floating";
import { activateTab, activeTabIdAtom, isSessionTab, tabMruAtom, tabsAtom } from "../../state";
import { focusTabView } from "../../state/keys";
import { isInOverlay } from "../../state/keys/key-target";
import { SessionMarks } from "../session-marks";
import { cycleSwitcherCandidates, inOrderOfUse } from "./cycle-candidates";
import { SwitcherRow } from "./switcher-row";

/**
 * With Ctrl held down, Tab leads through the open sessions, the one used last first; the chosen one opens when
 * Ctrl is let go.
 */
export function SessionSwitcher() {
  const store = useStore();
  const mru = useAtomValue(tabMruAtom);
  const candidates = inOrderOfUse(useAtomValue(tabsAtom).filter(isSessionTab), mru);
  const [chosenId, setChosenId] = useState<string | null>(null);
  // Rows react to the pointer only after it has moved over the open list, so a resting pointer
  // does not take the highlight from the keys.
  const [isPointing, setIsPointing] = useState(false);
  const list = useRef<HTMLDivElement>(null);

  function close() {
    setChosenId(null);
    setIsPointing(false);
  }
  function open(id: string | null) {
    // Comes first, so the list goes away even if the tab was closed in the meantime and nothing
    // can be opened.
    close();
    const tab = candidates.find((candidate) => candidate.id === id);
    if (!tab) return;
    // Renders at once, because the focus can only move to a view that is already in the document.
    flushSync(() => activateTab(store, tab));
    // The keys go along, wherever they were.
    focusTabView(tab.id);
  }

  // An effect event sees the latest chosenId and candidates, though the listeners are attached
  // only once.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (chosenId !== null && event.key === "Escape") close();
    else if (event.key !== "Tab" || !event.ctrlKey || event.altKey || event.metaKey || isInOverlay(event.target))
      return;
    else {
      // The first press starts at the active tab: used in the order A, B, C with A active, it
      // chooses B, and with Shift it wraps round to C.
      const from = chosenId ?? store.get(activeTabIdAtom);
      const next = cycleSwitcherCandidates(candidates, from, mru, event.shiftKey ? -1 : 1);
      setChosenId(candidates[next]?.id ?? null);
    }
    // Reached only by keys that were handled here; the others have returned above and go on
    // untouched.
    event.preventDefault();
    event.stopPropagation();
  });
  const onKeyUp = useEffectEvent(({ key }: KeyboardEvent) => key === "Control" && chosenId !== null && open(chosenId));
  const onBlur = useEffectEvent(close);

  useEffect(() => {
    const end = new AbortController();
    // Capturing lets the switcher see the keys before the elements of the page do. One signal
    // removes all three listeners.
    const options = { capture: true, signal: end.signal };
    window.addEventListener("keydown", (event) => onKeyDown(event), options);
    window.addEventListener("keyup", (event) => onKeyUp(event), options);
    // While capturing, the blur of each element inside passes here too; only that of the window
    // itself closes the list.
    window.addEventListener("blur", ({ target }) => target === window && onBlur(), options);
    return () => end.abort();
  }, []);
  useEffect(() => {
    list.current?.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest" });
  }, [chosenId]);

  if (chosenId === null) return null;
  const chosen = candidates.find(({ id }) => id === chosenId);
  return (
    <div
      onMouseMove={() => setIsPointing(true)}
      className={`${floatingSurface} fixed top-1/4 left-1/2 flex max-h-1/2 w-105 max-w-[calc(100%-32px)] -translate-x-1/2 flex-col`}
    >
      <div ref={list} role="listbox" aria-label="切换会话" className="flex flex-col overflow-y-auto p-1">
        {candidates.map((candidate, index) => (
          <SwitcherRow
            key={candidate.id}
            candidate={candidate}
            index={index}
            active={candidate.id === chosenId}
            hoverEnabled={isPointing}
            onMouseEnter={() => isPointing && setChosenId(candidate.id)}
            onClick={() => open(candidate.id)}
          />
        ))}
      </div>
      {/* The focus stays where it is, so a screen reader would not notice. */}
      {chosen && (
        <p role="status" aria-atomic className="sr-only *:block">
          {chosen.title} <SessionMarks type={chosen.type} sessionId={chosen.sessionId} />
        </p>
      )}
    </div>
  );
}

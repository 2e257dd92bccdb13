/*
 * Switches the window between the kinds of session, by click or by keyboard. The selected mode
 * lives in an atom, while the button that has the focus is local state, so the arrows can preview
 * a mode without choosing it. Clicks and the Alt arrows both end in chooseMode, which does nothing
 * if sessions of that mode are already in front.
 */
import { useAtomValue, useStore } from "jotai";
import { useEffect, useRef, useState } from "react";
import type { NotedPlace } from "../../lib/hands";
import {
  activeMainViewAtom,
  activeTabAtom,
  appModeAtom,
  switchToMode,
  toFront,
  writeOnAfterPress,
  type SessionType,
  type Store,
} from "../../state";
import { onNavigation, shortcutOf } from "../../state/keys";
import { sessionKinds, sessionTypes } from "../session-kinds";

const priority = 50;

/** From the notes, the tutorial or a page of its own the mode that is shown already leads back to its sessions too. */
export function chooseMode(store: Store, mode: SessionType): void {
  // The mode atom would not be enough here, since it can name this mode while another view covers
  // the sessions. Without an active tab the comparison fails too, and the switch goes ahead.
  const isShown = store.get(activeMainViewAtom) === "conversations" && store.get(activeTabAtom)?.type === mode;
  if (isShown) return;
  const lead = (place: NotedPlace) => switchToMode(store, mode, { place });
  void writeOnAfterPress(store, toFront(store, lead));
}

export function ModeSwitcher() {
  const store = useStore();
  const mode = useAtomValue(appModeAtom);
  const region = useRef<HTMLDivElement>(null);
  /** The mode on which the keyboard rests. */
  const [focused, setFocused] = useState<SessionType | null>(null);
  // Exactly this button gets tabIndex 0, so Tab enters the group once and lands on the selected
  // mode.
  const previewed = focused ?? mode;

  // The handler returns true if it has used the command and false to decline it. What onNavigation
  // returns is handed to React as the cleanup of the effect.
  useEffect(
    () =>
      onNavigation((command) => {
        if (!region.current?.contains(document.activeElement)) return false;
        const buttons = [...region.current.querySelectorAll("button")];
        // Left means the first button and right the second, without wrapping round, so this counts
        // on two modes drawn in the order of sessionTypes. Any other command yields undefined; the
        // check below must not be for a falsy value, because 0 is a valid place.
        const place = { left: 0, altLeft: 0, right: 1, altRight: 1 }[command as string];
        if (place === undefined) return false;
        buttons[place]!.focus();
        if (command === "altLeft" || command === "altRight") chooseMode(store, sessionTypes[place]!);
        return true;
      }, priority),
    [store],
  );

  // The slider is half the track less its 2px padding, and moves by its own width for "chat",
  // which therefore has to be the second mode. In a track of 200px it covers 2 to 100, then 100 to
  // 198.
  return (
    <div
      ref={region}
      data-riziro-navigation-region="mode-switcher"
      data-tour="mode-switch"
      className="shrink-0 px-2 pt-1"
    >
      <div role="group" aria-label="模式" className="mode-switcher-track relative flex rounded-md bg-muted p-0.5">
        <span
          className={`mode-slider absolute inset-y-0.5 left-0.5 w-[calc(50%-2px)] rounded-sm bg-thumb shadow-raised transition-transform ${mode === "chat" ? "translate-x-full" : ""}`}
        />
        {sessionTypes.map((type) => {
          const { icon: Icon, modeName } = sessionKinds[type];
          const look =
            type === mode
              ? "mode-btn-selected"
              : `text-muted-foreground hover:text-foreground ${type === previewed ? "mode-btn-preview" : ""}`;
          // Losing the focus clears the preview, so the next Tab starts from the selected mode
          // again. The navigation attribute becomes undefined instead of false, because React
          // would write "false" into a data attribute.
          return (
            <button
              key={type}
              type="button"
              tabIndex={type === previewed ? 0 : -1}
              aria-pressed={type === mode}
              aria-keyshortcuts={shortcutOf("toggle-mode").keys}
              data-riziro-navigation-item="mode"
              data-riziro-navigation-active={type === previewed || undefined}
              onFocus={() => setFocused(type)}
              onBlur={() => setFocused(null)}
              onClick={() => chooseMode(store, type)}
              className={`relative flex h-7 flex-1 items-center justify-center gap-1.5 rounded-sm text-control font-medium transition-colors ${look}`}
            >
              <Icon aria-hidden className="size-4" />
              {modeName}
            </button>
          );
        })}
      </div>
    </div>
  );
}

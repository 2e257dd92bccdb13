/*
 * Reads theme values and the font from the root element's computed style and offers them to React
 * as an external store. The first subscriber starts following the page's colours and the last to
 * leave ends it. In between, the cached look is replaced only when its contents differ.
 */
import { isStyleValue, themeFrom, type VisualizationTheme } from "@riziro/shared/visualization-pages";
import { useSyncExternalStore } from "react";
import { followPageColors } from "../../state/theme/page-colors";

/** How the page looks now, for what is drawn with colours of its own. */
export interface PageLook {
  theme: VisualizationTheme;
  fontFamily: string;
}

const root = document.documentElement;
let known: PageLook | undefined;

function readLook(): PageLook {
  const style = getComputedStyle(root);
  const { fontFamily, colorScheme } = style;
  const valueOf = (name: string) => (name === "color-scheme" ? colorScheme : style.getPropertyValue(name));
  return { theme: themeFrom(valueOf), fontFamily: isStyleValue(fontFamily) ? fontFamily : "" };
}

function currentLook(): PageLook {
  // React compares snapshots by identity, so the same object must come back until something
  // changes; a fresh one on each call would render without end.
  return (known ??= readLook());
}

const listeners = new Set<() => void>();
let endFollowing = () => {};

function look(): void {
  const next = readLook();
  if (JSON.stringify(next) === JSON.stringify(known)) return;
  known = next;
  listeners.forEach((changed) => changed());
}

function subscribe(changed: () => void): () => void {
  if (listeners.size === 0) {
    // Nobody was following until now, so a look cached earlier may be out of date.
    known = readLook();
    endFollowing = followPageColors(look);
  }
  listeners.add(changed);
  return () => {
    listeners.delete(changed);
    if (listeners.size === 0) endFollowing();
  };
}

export const usePageLook = (): PageLook => useSyncExternalStore(subscribe, currentLook);

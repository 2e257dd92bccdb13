import { isStyleValue, themeFrom, type VisualizationTheme } from "@riziro/shared/visualization-pages";
import { useSyncExternalStore } from "react";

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
  return (known ??= readLook());
}

const listeners = new Set<() => void>();
/** A theme is a class of the page, and a skin a style sheet that has just been put in. */
const changes = new MutationObserver(() => {
  const next = readLook();
  if (JSON.stringify(next) === JSON.stringify(known)) return;
  known = next;
  listeners.forEach((changed) => changed());
});

function subscribe(changed: () => void): () => void {
  if (listeners.size === 0) {
    known = readLook();
    changes.observe(root, { attributeFilter: ["class", "style", "data-theme"] });
    changes.observe(document.head, { childList: true });
  }
  listeners.add(changed);
  return () => {
    listeners.delete(changed);
    if (listeners.size === 0) changes.disconnect();
  };
}

export const usePageLook = (): PageLook => useSyncExternalStore(subscribe, currentLook);

/*
 * Keeps a map from elements to React content outside React and draws each entry as a portal into
 * its element. Calls to show and remove gather in a copy, which a microtask publishes before it
 * tells the listeners.
 */
import { useSyncExternalStore, type ReactNode } from "react";
import { createPortal } from "react-dom";

/** What React draws within the editor's own elements. */
export interface EditorViews {
  show(place: HTMLElement, content: ReactNode): void;
  remove(place: HTMLElement): void;
  subscribe(changed: () => void): () => void;
  get(): ReadonlyMap<HTMLElement, ReactNode>;
}

export function createEditorViews(): EditorViews {
  let shown: ReadonlyMap<HTMLElement, ReactNode> = new Map();
  let next: Map<HTMLElement, ReactNode> | undefined;
  const listeners = new Set<() => void>();

  /** A document brings its views all at once, and they are drawn together. */
  function change(apply: (views: Map<HTMLElement, ReactNode>) => void): void {
    if (!next) {
      next = new Map(shown);
      queueMicrotask(() => {
        // The batch is closed before listeners run, so a change made by one of them starts a new
        // batch.
        shown = next!;
        next = undefined;
        listeners.forEach((changed) => changed());
      });
    }
    apply(next);
  }
  return {
    show: (place, content) => change((views) => views.set(place, content)),
    remove: (place) => change((views) => views.delete(place)),
    subscribe(changed) {
      listeners.add(changed);
      return () => listeners.delete(changed);
    },
    // The same map must come back until a batch is published, or React would see a change at each
    // call.
    get: () => shown,
  };
}

const keys = new WeakMap<HTMLElement, string>();
let lastKey = 0;

export function ShownEditorViews({ views }: { views: EditorViews }) {
  const shown = useSyncExternalStore(views.subscribe, views.get);
  return [...shown].map(([place, content]) => {
    if (!keys.has(place)) keys.set(place, String(++lastKey));
    return createPortal(content, place, keys.get(place));
  });
}

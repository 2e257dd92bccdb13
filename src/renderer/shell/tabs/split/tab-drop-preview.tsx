/*
 * Draws a dashed frame where a held tab would land. It shows only while tabDropAtom names its own
 * place, and lets the pointer through to what lies below.
 */
import { useAtomValue } from "jotai";
import { tabDropAtom, type TabDrop } from "./tab-drop";

const places = { left: "left-2 w-[calc(50%-12px)]", right: "right-2 w-[calc(50%-12px)]", "right-surface": "inset-x-2" };

/** Marks the place where a held tab would land. */
export function TabDropPreview({ on }: { on: TabDrop }) {
  if (useAtomValue(tabDropAtom) !== on) return null;
  return (
    <div
      className={`pointer-events-none absolute inset-y-2 z-30 animate-appear rounded-md border border-dashed border-primary bg-primary/10 ${places[on]}`}
    />
  );
}

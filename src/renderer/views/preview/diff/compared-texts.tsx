/*
 * Draws two versions of a text as a diff and lets the person choose between two columns and one.
 * The observed width of the container picks the layout until a choice has been made; from then on
 * the remembered choice wins.
 */
import { useAtom } from "jotai";
import { useCallback, useState } from "react";
import { remembered } from "../../../lib/remembered";
import { SegmentedChoice } from "../../../ui/segmented-choice";
import { PreviewTools } from "../preview-view";
import { TextDiff, type DiffLayout } from "./text-diff";

/** Two columns of code need as much. */
const ROOM_FOR_TWO = 680;
/** Null until the person has chosen one. */
const layoutAtom = remembered<DiffLayout | null>("riziro-diff-layout", null, (stored) =>
  ["split", "unified"].includes(stored as string),
);

/** Two versions of a text, side by side where there is room for it. */
export function ComparedTexts(texts: { name: string; oldContent: string; newContent: string }) {
  const [chosen, setChosen] = useAtom(layoutAtom);
  // Undefined until the first measurement. The diff waits for it, so it is not drawn in one layout
  // and then at once in the other.
  const [width, setWidth] = useState<number>();
  // The returned function ends the observation when the element goes. A new callback at each
  // render would make React detach and observe again.
  const measure = useCallback((element: HTMLDivElement) => {
    const observer = new ResizeObserver(([entry]) => setWidth(entry!.contentRect.width));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  // Without a choice, 679 pixels give one column and 680 give two.
  const layout = chosen ?? (width !== undefined && width < ROOM_FOR_TWO ? "unified" : "split");
  return (
    <div ref={measure} className="h-full">
      <PreviewTools>
        <SegmentedChoice<DiffLayout>
          aria-label="改动的排列"
          value={layout}
          onChange={setChosen}
          options={[
            { value: "split", label: "并排" },
            { value: "unified", label: "内联" },
          ]}
        />
      </PreviewTools>
      {width !== undefined && <TextDiff layout={layout} {...texts} />}
    </div>
  );
}

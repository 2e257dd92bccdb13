/*
 * Shows the right surface while it is wanted and has a selected tab: the strip above, and below it
 * either the session's files or the selected tab. One atom, isFilePanelInFrontAtom, decides the
 * label, the marked entry of the strip and the body, so the three agree. The width is kept in an
 * atom, which the handle on the left edge changes.
 */
import { useAtom, useAtomValue } from "jotai";
import { FileArea } from "../../../conversation/agent";
import {
  narrowestWork,
  rightSurfaceShownAtom,
  rightSurfaceWidthAtom,
  selectedRightTabAtom,
  widestWorkAtom,
} from "../../../state";
import { WidthHandle } from "../../../ui/width-handle";
import { TabPlace } from "../content/tab-place";
import { TabDropPreview } from "../split/tab-drop-preview";
import { filePanelKey, isFilePanelInFrontAtom } from "./file-panel-place";
import { RightSurfaceTabStrip } from "./right-surface-tab-strip";

/** The session's work beside its conversation: files and terminals. */
export function RightSurface() {
  const isShown = useAtomValue(rightSurfaceShownAtom);
  const selected = useAtomValue(selectedRightTabAtom);
  const widest = useAtomValue(widestWorkAtom);
  const [width, setWidth] = useAtom(rightSurfaceWidthAtom);
  const isFilePanelInFront = useAtomValue(isFilePanelInFrontAtom);
  // Stands after the hooks, which React needs in the same order at each render. The file panel
  // needs a selected tab too, for it takes its session from there.
  if (!isShown || !selected) return null;
  return (
    <div
      data-work-surface="right"
      // The arrows come here as a whole.
      role="group"
      aria-label={`右侧工作区：${isFilePanelInFront ? "文件" : selected.title}`}
      data-riziro-navigation-surface
      style={{ width }}
      className="relative flex shrink-0 flex-col border-l border-border bg-card"
    >
      <WidthHandle
        label="右栏宽度"
        edge="left"
        width={width}
        narrowest={narrowestWork}
        widest={widest}
        onChange={setWidth}
      />
      <RightSurfaceTabStrip selectedId={isFilePanelInFront ? filePanelKey : selected.id} />
      {isFilePanelInFront ? (
        <div className="min-h-0 flex-1">
          <FileArea sessionId={selected.sessionId} />
        </div>
      ) : (
        <section aria-label={selected.title} className="min-h-0 flex-1">
          <TabPlace tabId={selected.id} />
        </section>
      )}
      <TabDropPreview on="right-surface" />
    </div>
  );
}

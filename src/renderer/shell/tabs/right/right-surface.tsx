import { useAtom, useAtomValue } from "jotai";
import {
  narrowestConversation,
  narrowestWork,
  rightSurfaceShownAtom,
  rightSurfaceWidthAtom,
  roomWidthAtom,
  selectedRightTabAtom,
} from "../../../state";
import { WidthHandle } from "../../../ui/width-handle";
import { TabContent } from "../content/tab-content";
import { RightSurfaceTabStrip } from "./right-surface-tab-strip";

/** The session's work beside its conversation: files and terminals. */
export function RightSurface() {
  const isShown = useAtomValue(rightSurfaceShownAtom);
  const selected = useAtomValue(selectedRightTabAtom);
  const room = useAtomValue(roomWidthAtom);
  const [width, setWidth] = useAtom(rightSurfaceWidthAtom);
  if (!isShown || !selected) return null;
  return (
    <div style={{ width }} className="relative flex shrink-0 flex-col border-l border-border bg-card">
      <WidthHandle
        label="右侧工作区宽度"
        edge="left"
        width={width}
        narrowest={narrowestWork}
        widest={room - narrowestConversation}
        onChange={setWidth}
      />
      <RightSurfaceTabStrip selectedId={selected.id} />
      <section aria-label={selected.title} data-riziro-navigation-region="work" className="min-h-0 flex-1">
        <TabContent tabId={selected.id} surface="right" />
      </section>
    </div>
  );
}

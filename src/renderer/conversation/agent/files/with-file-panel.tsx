import { useAtom, useAtomValue } from "jotai";
import { lazy, Suspense, useRef, type KeyboardEvent, type ReactNode } from "react";
import { WidthHandle } from "../../../ui/width-handle";
import { filePanelOpenAtom, filePanelWidthAtom, PANEL_WIDTHS } from "./panel-state";
import { useFocusStays } from "../../../ui/tree/use-focus-stays";

const FilePanel = lazy(() => import("./file-panel"));

/** A session's files stand beside the conversation, or over it where there is no room for both. */
export function WithFilePanel({ sessionId, children }: { sessionId: string; children: ReactNode }) {
  return (
    <div className="@container/agent relative flex h-full">
      <div className="min-w-0 flex-1">{children}</div>
      {useAtomValue(filePanelOpenAtom) && <SideArea sessionId={sessionId} />}
    </div>
  );
}

function SideArea({ sessionId }: { sessionId: string }) {
  const [width, setWidth] = useAtom(filePanelWidthAtom);
  const [, setIsOpen] = useAtom(filePanelOpenAtom);
  const panel = useRef<HTMLElement>(null);
  useFocusStays(panel);

  function onKeyDown(event: KeyboardEvent): void {
    // Keys in menus and dialogs come by here too, and are theirs.
    const isOurs = !event.defaultPrevented && event.currentTarget.contains(event.target as Node);
    if (event.key !== "Escape" || event.nativeEvent.isComposing || !isOurs) return;
    event.preventDefault();
    setIsOpen(false);
    document.getElementById("file-panel-button")?.focus();
  }

  return (
    <aside
      ref={panel}
      aria-label="文件面板"
      onKeyDown={onKeyDown}
      style={{ width }}
      className="relative flex max-w-3/5 shrink-0 flex-col border-l border-border solid-card text-control @max-3xl/agent:absolute @max-3xl/agent:inset-y-0 @max-3xl/agent:right-0 @max-3xl/agent:z-20 @max-3xl/agent:max-w-full @max-3xl/agent:shadow-floating"
    >
      <WidthHandle label="文件面板宽度" edge="left" width={width} {...PANEL_WIDTHS} onChange={setWidth} />
      <Suspense>
        <FilePanel key={sessionId} sessionId={sessionId} />
      </Suspense>
    </aside>
  );
}

import { useAtom, useAtomValue, useSetAtom, useStore } from "jotai";
import {
  lazy,
  Suspense,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  type KeyboardEvent,
  type ReactNode,
} from "react";
import { FileDropZone } from "../../../attachments/file-drop-zone";
import { filesBetweenAtom } from "../../../state";
import { WidthHandle } from "../../../ui/width-handle";
import { takeFiles } from "../mentions/drop-mentions";
import {
  filePanelOpenAtom,
  filePanelPlaceAtom,
  filePanelWidthAtom,
  openOverAtom,
  panelStateOf,
  PANEL_WIDTHS,
} from "./panel-state";
import { useFocusStays } from "../../../ui/tree/use-focus-stays";

const FilePanel = lazy(() => import("./file-panel"));

/** The conversation, and the session's files where their panel stands beside or over it. */
export function WithFilePanel({ sessionId, children }: { sessionId: string; children: ReactNode }) {
  const isOpen = useAtomValue(filePanelOpenAtom);
  const place = useAtomValue(filePanelPlaceAtom);
  return (
    <div className="relative flex h-full">
      <div className="min-w-0 flex-1">{children}</div>
      {isOpen && place !== "among-tabs" && <SideArea key={place} sessionId={sessionId} isOver={place === "over"} />}
    </div>
  );
}

function SideArea({ sessionId, isOver }: { sessionId: string; isOver: boolean }) {
  const [width, setWidth] = useAtom(filePanelWidthAtom);
  const setIsOpenOver = useSetAtom(openOverAtom);
  const area = useRef<HTMLDivElement>(null);
  const setFilesBetween = useSetAtom(filesBetweenAtom);
  // As wide as it opened: were the work beside it to change with each step, the edge would not stay under the pointer.
  const [between] = useState(isOver ? 0 : width);
  useLayoutEffect(() => {
    setFilesBetween((all) => all + between);
    return () => setFilesBetween((all) => all - between);
  }, [between, setFilesBetween]);
  useEffect(() => {
    if (!isOver) return;
    // Whoever goes on with the conversation wants to see it. Menus of the panel lie outside the page's root.
    const leave = ({ target }: PointerEvent) => {
      const conversation = area.current!.previousElementSibling!;
      if (conversation.contains(target as Node)) setIsOpenOver(false);
    };
    document.addEventListener("pointerdown", leave);
    return () => {
      document.removeEventListener("pointerdown", leave);
      setIsOpenOver(false);
    };
  }, [isOver, setIsOpenOver]);
  return (
    <div
      ref={area}
      data-riziro-navigation-surface
      style={{ width }}
      className={`border-l border-border solid-card ${
        isOver
          ? "absolute inset-y-0 right-0 z-20 max-w-full shadow-floating"
          : "relative max-w-[calc(100%-400px)] shrink-0"
      }`}
    >
      <WidthHandle label="文件面板宽度" edge="left" width={width} {...PANEL_WIDTHS} onChange={setWidth} />
      <FileArea sessionId={sessionId} />
    </div>
  );
}

/** The panel itself, as wide as the place in which it stands. */
export function FileArea({ sessionId }: { sessionId: string }) {
  const setIsOpen = useSetAtom(filePanelOpenAtom);
  const panel = useRef<HTMLElement>(null);
  const store = useStore();
  useFocusStays(panel);

  function onKeyDown(event: KeyboardEvent): void {
    // Keys in menus and dialogs come by here too, and are theirs.
    const isOurs = !event.defaultPrevented && event.currentTarget.contains(event.target as Node);
    if (event.key !== "Escape" || event.nativeEvent.isComposing || !isOurs) return;
    event.preventDefault();
    const { selected } = panelStateOf(sessionId);
    if (store.get(selected).length > 1) return store.set(selected, []);
    setIsOpen(false);
    document.getElementById("file-panel-button")?.focus();
  }

  return (
    <aside ref={panel} aria-label="文件面板" onKeyDown={onKeyDown} className="h-full text-control">
      <FileDropZone onFiles={takeFiles(store, sessionId)} className="flex h-full flex-col">
        <Suspense>
          <FilePanel key={sessionId} sessionId={sessionId} />
        </Suspense>
      </FileDropZone>
    </aside>
  );
}

import { useMemo, useRef, useState, type ReactNode } from "react";
import { useShortcut } from "../../../state/keys";
import { PreviewFinderPlace, type PreviewFinder } from "../preview-view";
import { drawnContent } from "./drawn-content";
import { PreviewFindBar } from "./preview-find-bar";
import { useSelectAll } from "./select-all";
import { finderIn } from "./view-text";

/** Content with a find bar over it. `isActive`: the key for it means this content, wherever the focus is. */
export function Findable({ isActive, children }: { isActive: boolean; children: ReactNode }) {
  const [offered, setOffered] = useState<PreviewFinder | null>(null);
  const [content, setContent] = useState<HTMLDivElement | null>(null);
  const [isOpen, setIsOpen] = useState(false);
  const [hasFocus, setHasFocus] = useState(false);
  const area = useRef<HTMLDivElement>(null);
  /** Whoever was writing in the file when they began to search goes on there. */
  const before = useRef<Element>(null);
  const drawn = useMemo(() => content && finderIn(drawnContent(content)), [content]);
  const finder = offered ?? drawn;

  function open(): void {
    if (isOpen) area.current?.querySelector<HTMLInputElement>("[role=search] input")?.select();
    else {
      before.current = document.activeElement;
      setIsOpen(true);
    }
  }
  const isMeant = isActive || hasFocus;
  useShortcut("file-find", open, { exclusive: true, isActive: isMeant });
  useSelectAll(content, finder, isMeant);

  return (
    <div
      ref={area}
      onFocus={() => setHasFocus(true)}
      onBlur={({ relatedTarget }) => setHasFocus(area.current?.contains(relatedTarget) ?? false)}
      className="flex h-full flex-col"
    >
      {isOpen && finder && (
        <PreviewFindBar
          finder={finder}
          onClose={() => {
            setIsOpen(false);
            const place = content?.contains(before.current) ? before.current : content;
            if (place instanceof HTMLElement) place.focus({ preventScroll: true });
          }}
        />
      )}
      <PreviewFinderPlace value={setOffered}>
        {/* A click gives it the focus, and with it the keys. */}
        <div ref={setContent} tabIndex={-1} className="relative min-h-0 flex-1 outline-none">
          {children}
        </div>
      </PreviewFinderPlace>
    </div>
  );
}

/*
 * Toggles the file panel by click or shortcut and wears a dot while the session has unseen changes
 * and the panel is closed.
 */
import { useAtomValue } from "jotai";
import { PanelRight } from "lucide-react";
import { shortcutOf, useToggleShortcut } from "../../../state/keys";
import { IconButton } from "../../../ui/icon-button";
import { panelStateOf } from "./panel-state";

interface FilePanelButtonProps {
  sessionId: string;
  isOpen: boolean;
  toggle(): void;
}

export function FilePanelButton({ sessionId, isOpen, toggle }: FilePanelButtonProps) {
  // The hook stands before the && so that it runs in each render, whether the panel is open or
  // not.
  const hasNews = useAtomValue(panelStateOf(sessionId).hasUnseenChanges) && !isOpen;
  useToggleShortcut("toggle-right-panel", "文件面板", isOpen, toggle);
  // An empty text leaves the brackets out of the tooltip.
  const { text } = shortcutOf("toggle-right-panel");
  return (
    <span className="relative flex shrink-0">
      <IconButton
        id="file-panel-button"
        label="文件面板"
        tooltip={`${hasNews ? "文件面板：有新的改动" : "文件面板"}${text ? ` (${text})` : ""}`}
        tooltipSide="bottom"
        aria-pressed={isOpen}
        icon={<PanelRight />}
        onClick={toggle}
      />
      {hasNews && <span className="pointer-events-none absolute top-1 right-1 size-1.5 rounded-full bg-primary" />}
    </span>
  );
}

/*
 * Archives or restores a conversation at the press of one small button. The first click on an
 * unarchived one arms it, which changes its tone and label, and an effect disarms it after a
 * while. The parent hears of each change of that state, and of the toggle itself through a
 * separate callback.
 */
import { Archive, ArchiveRestore } from "lucide-react";
import { useEffect, useState } from "react";
import { IconButton } from "../../../ui/icon-button";

/**
 * How long the first click waits for the second.
 */
const armedMs = 3000;

interface ArchiveButtonProps {
  isArchived: boolean;
  tabIndex: number;
  onArmedChange(isArmed: boolean): void;
  onToggle(): void;
}

/** Takes a second click before a conversation leaves the list; bringing it back takes one. */
export function ArchiveButton({ isArchived, tabIndex, onArmedChange, onToggle }: ArchiveButtonProps) {
  const [isArmed, setIsArmed] = useState(false);

  useEffect(() => {
    // Runs on mount too, with false. The callback should keep its identity between renders, since
    // a new one restarts the countdown.
    onArmedChange(isArmed);
    if (!isArmed) return;
    const end = setTimeout(() => setIsArmed(false), armedMs);
    return () => clearTimeout(end);
  }, [isArmed, onArmedChange]);

  return (
    <IconButton
      size="small"
      data-presses="each"
      tabIndex={tabIndex}
      tone={isArmed ? "danger" : "neutral"}
      label={isArmed ? "再次点击确认归档" : isArchived ? "取消归档" : "归档"}
      icon={isArchived ? <ArchiveRestore /> : <Archive />}
      onClick={() => {
        // Unarchived, the first click gives armed and no toggle, the second gives disarmed and a
        // toggle. Archived, it stays disarmed and toggles at once.
        setIsArmed(!isArchived && !isArmed);
        if (isArchived || isArmed) onToggle();
      }}
    />
  );
}

/*
 * Draws a round button in the lower right corner of the split view, transparent until the pointer
 * is over the view or the focus is in it. A press on it goes no further up.
 */
import { X } from "lucide-react";
import { IconButton } from "../../../ui/icon-button";

/** Ends the view of two tabs; both stay. */
export function SplitViewCloseButton({ onClose }: { onClose(): void }) {
  return (
    <div
      data-split-view-close
      className="absolute right-2 bottom-2 z-10 rounded-full bg-popover opacity-0 shadow-raised ring-1 ring-border transition-opacity group-hover/split:opacity-100 focus-within:opacity-100"
      onPointerDown={(event) => event.stopPropagation()}
    >
      <IconButton
        size="small"
        label="关闭拆分视图"
        tooltip="关闭拆分视图（两个标签都保留）"
        icon={<X />}
        onClick={onClose}
      />
    </div>
  );
}

/*
 * Draws the dashed line that marks where the context was cleared, with a delete button beside its
 * label only when a handler is given.
 */
import { X } from "lucide-react";
import { IconButton } from "../../ui/icon-button";

/** The model is told nothing of what stands above. */
export function ContextDividerRow({ onDelete }: { onDelete: (() => void) | undefined }) {
  // The lines are pseudo-elements that grow equally, which keeps the label in the middle.
  return (
    <div
      role="separator"
      className="mt-7 flex items-center gap-2 text-caption text-muted-foreground before:h-0 before:flex-1 before:border-t before:border-dashed before:border-line after:h-0 after:flex-1 after:border-t after:border-dashed after:border-line"
    >
      清除上下文
      {onDelete && <IconButton size="small" label="删除分隔线" icon={<X />} onClick={onDelete} />}
    </div>
  );
}

/*
 * Lays out a row of tools and moves those that do not fit into a popover. Rendering and measuring
 * feed each other: the drawn widths go into `widths`, `computeToolbarOverflow` splits the tools by
 * them, and a changed split is measured again.
 */
import { Ellipsis } from "lucide-react";
import { useLayoutEffect, useRef, useState, type ReactNode } from "react";
import { IconButton } from "../../../ui/icon-button";
import { Popover } from "../../../ui/popover";
import type { ComposerTool } from "./shown-tools";
import { computeToolbarOverflow } from "./toolbar-overflow";

/** The key under which the row itself is measured. */
const rowKey = "";

/** The tools that fit, a button for the others, and at the right end `children`. */
export function ComposerToolbar({ tools, children }: { tools: readonly ComposerTool[]; children: ReactNode }) {
  const row = useRef<HTMLDivElement>(null);
  // Empty at first, so the room counts as 0 and all tools are drawn in the row. That first pass is
  // what gives each its width.
  const [widths, setWidths] = useState<ReadonlyMap<string, number>>(new Map());
  const { visible, overflow } = computeToolbarOverflow(tools, widths, widths.get(rowKey) ?? 0);
  // A string compares by value, so the effect below runs again when the set or order of drawn
  // tools changes, not at every render.
  const visibleKeys = visible.map(({ key }) => key).join();

  // A tool that leaves the row keeps the width that it last had there.
  useLayoutEffect(() => {
    const parts = [row.current!, ...row.current!.querySelectorAll<HTMLElement>(":scope > [data-tool]")];
    function measure(): void {
      const seen = parts.map((part) => [part.dataset.tool ?? rowKey, part.getBoundingClientRect().width] as const);
      setWidths((known) => {
        // A width of 0 comes from something not displayed and must not replace a real one.
        // Differences up to half a pixel are ignored, so that rounding cannot set off render after
        // render.
        const changed = seen.filter(([key, width]) => width > 0 && Math.abs(width - (known.get(key) ?? 0)) > 0.5);
        // Returning the same map lets React skip the render.
        return changed.length > 0 ? new Map([...known, ...changed]) : known;
      });
    }
    const observer = new ResizeObserver(measure);
    for (const part of parts) observer.observe(part);
    return () => observer.disconnect();
  }, [visibleKeys]);

  return (
    <div
      role="toolbar"
      aria-label="输入工具"
      data-riziro-navigation-region="toolbar"
      className="@container flex gap-3 p-2"
    >
      <div ref={row} className="flex min-w-0 flex-1 items-center gap-0.5">
        {visible.map(({ key, node }) => (
          <div key={key} data-tool={key} className="flex shrink-0">
            {node}
          </div>
        ))}
        {overflow.length > 0 && (
          <Popover
            label="更多工具"
            side="top"
            align="end"
            isToolRow
            trigger={<IconButton label="更多工具" tooltip="更多" icon={<Ellipsis />} />}
          >
            {overflow.map(({ key, node }) => (
              <div key={key} className="flex shrink-0">
                {node}
              </div>
            ))}
          </Popover>
        )}
      </div>
      <div className="flex shrink-0 gap-1.5">{children}</div>
    </div>
  );
}

import { ChevronRight } from "lucide-react";
import type { ComponentProps } from "react";
import { legiblePath } from "../../lib/display-path";
import { FileTypeIcon } from "../file-type-icon";
import { fileRow, indentOf, selectedRow } from "./row-look";

interface TreeRowProps extends Omit<ComponentProps<"div">, "className" | "style"> {
  name: string;
  /** 0 at the root. */
  depth: number;
  isDirectory: boolean;
  isExpanded: boolean;
  isSelected: boolean;
  /** Tab leads to one row of a tree, and the arrows to the others. */
  isStop: boolean;
  /** Something is held over it that it would take. */
  isTarget?: boolean;
}

/** A file or folder in a tree; the children stand behind its icon. */
export function TreeRow({
  name,
  depth,
  isDirectory,
  isExpanded,
  isSelected,
  isStop,
  isTarget = false,
  children,
  ...row
}: TreeRowProps) {
  return (
    <div
      role="treeitem"
      data-file-row
      aria-label={legiblePath(name)}
      aria-level={depth + 1}
      aria-selected={isSelected}
      aria-expanded={isDirectory ? isExpanded : undefined}
      tabIndex={isStop ? 0 : -1}
      {...row}
      style={indentOf(depth)}
      className={`${fileRow} ${isSelected ? selectedRow : ""} ${isTarget ? "bg-primary-soft" : ""}`}
    >
      <ChevronRight
        aria-hidden
        className={`-mr-1 size-3.5 shrink-0 text-muted-foreground transition-transform ${isExpanded ? "rotate-90" : ""} ${isDirectory ? "" : "invisible"}`}
      />
      <FileTypeIcon name={name} isDirectory={isDirectory} />
      {children}
    </div>
  );
}

/*
 * Draws one changed file as a row with its icon, name, note and state, plus a context menu for the
 * file. The caller supplies what a click does and any further controls; dragging hands the path
 * over as a mention.
 */
import { useEffect, useRef, type ReactNode } from "react";
import { legiblePath } from "../../../../lib/display-path";
import type { FilePreviewRequest } from "../../../../state";
import { FileTypeIcon } from "../../../../ui/file-type-icon";
import { ContextMenu } from "../../../../ui/menu";
import { fileRow, rowNote, selectedRow } from "../../../../ui/tree/row-look";
import { legibleName } from "../../../../lib/paths";
import { usePlaces } from "../session-places";
import { EntryMenu } from "../tree/entry-menu";
import { dragAsMentions } from "../tree/file-actions";

interface ChangeRowProps {
  /** Absolute. */
  path: string;
  /** Dimmed, after the name. */
  note: string;
  /** How it is shown, when not as itself. */
  preview?: Partial<FilePreviewRequest>;
  isSelected?: boolean;
  isUnseen?: boolean;
  onClick(): void;
  /** What has become of the file. */
  state: ReactNode;
  /** What can be done with it, at the end of its row. */
  children?: ReactNode;
}

/**
 * Controls passed as children sit beside the main button, not inside it, since buttons can't be
 * nested in HTML and their clicks would otherwise open the file too.
 */
export function ChangeRow({
  path,
  note,
  preview,
  isSelected = false,
  isUnseen,
  onClick,
  state,
  children,
}: ChangeRowProps) {
  const places = usePlaces();
  const line = useRef<HTMLDivElement>(null);
  // Keeps the value from the first render. A row that is selected when it mounts is brought into
  // view, while one selected later by a click doesn't make the list jump.
  const isWhereTheyWere = useRef(isSelected);
  useEffect(() => {
    // With "nearest", a row that is already fully visible doesn't move.
    if (isWhereTheyWere.current) line.current?.scrollIntoView({ block: "nearest" });
  }, []);
  // A double click sends clicks with detail 1 and 2, and the second is ignored so that onClick
  // runs once. Keyboard activation has detail 0 and passes.
  const row = (
    <div ref={line} className={`${fileRow} relative ${isSelected ? selectedRow : ""}`}>
      {isUnseen && <span role="img" aria-label="未查看" className="absolute left-0 size-1.5 rounded-full bg-primary" />}
      <button
        type="button"
        data-file-row
        title={legiblePath(path)}
        draggable
        onDragStart={({ dataTransfer }) => dragAsMentions(dataTransfer, places, [path])}
        onClick={({ detail }) => detail <= 1 && onClick()}
        className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-sm text-start -outline-offset-2"
      >
        <FileTypeIcon name={path} />
        <span className="min-w-0 one-line">{legibleName(path)}</span>
        <span className="min-w-0 flex-1 one-line text-caption text-muted-foreground">{note}</span>
        {state}
      </button>
      {children}
    </div>
  );
  return (
    <ContextMenu trigger={row}>
      <EntryMenu entry={{ path, isDirectory: false }} preview={preview} />
    </ContextMenu>
  );
}

export const ChangeNote = ({ isHiddenOnHover, children }: { isHiddenOnHover?: boolean; children: ReactNode }) => (
  <span
    className={`flex shrink-0 items-center gap-1.5 pr-1 text-caption tabular-nums ${isHiddenOnHover ? rowNote : ""}`}
  >
    {children}
  </span>
);

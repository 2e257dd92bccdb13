import { ListTree, MoveHorizontal, ZoomIn, ZoomOut } from "lucide-react";
import { useState } from "react";
import { IconButton } from "../../../ui/icon-button";
import { NumberField } from "../../../ui/number-field";
import { Popover } from "../../../ui/popover";
import type { OutlineEntry, PdfReader, PdfState } from "./pdf-reader";

interface PdfToolsProps {
  reader: PdfReader;
  state: PdfState;
  outline: readonly OutlineEntry[];
}

export function PdfTools({ reader, state, outline }: PdfToolsProps) {
  const { page, pageCount, scale, fitsWidth } = state;
  return (
    <>
      {outline.length > 0 && <Outline entries={outline} follow={reader.follow} />}
      <NumberField
        aria-label="页码"
        value={page}
        least={1}
        most={pageCount}
        unit={`/ ${pageCount}`}
        onChange={reader.goTo}
      />
      <IconButton size="small" label="缩小" icon={<ZoomOut />} onClick={() => reader.zoom("out")} />
      <span className="w-10 text-center text-caption text-muted-foreground tabular-nums">
        {Math.round(scale * 100)}%
      </span>
      <IconButton size="small" label="放大" icon={<ZoomIn />} onClick={() => reader.zoom("in")} />
      <IconButton
        size="small"
        label="适合宽度"
        aria-pressed={fitsWidth}
        icon={<MoveHorizontal />}
        onClick={reader.fitWidth}
      />
    </>
  );
}

function Outline({ entries, follow }: { entries: readonly OutlineEntry[]; follow(entry: OutlineEntry): void }) {
  const [isOpen, setOpen] = useState(false);
  function choose(entry: OutlineEntry): void {
    setOpen(false);
    follow(entry);
  }
  return (
    <Popover
      isList
      align="end"
      label="目录"
      isOpen={isOpen}
      onOpenChange={setOpen}
      trigger={<IconButton size="small" label="目录" icon={<ListTree />} />}
    >
      <div className="min-h-0 overflow-y-auto p-1">
        <OutlineEntries entries={entries} depth={0} choose={choose} />
      </div>
    </Popover>
  );
}

interface OutlineEntriesProps {
  entries: readonly OutlineEntry[];
  depth: number;
  choose(entry: OutlineEntry): void;
}

function OutlineEntries({ entries, depth, choose }: OutlineEntriesProps) {
  return entries.map((entry, index) => (
    <div key={index}>
      <button
        type="button"
        onClick={() => choose(entry)}
        style={{ paddingLeft: 8 + depth * 16 }}
        className="block w-full truncate rounded-sm py-1 pr-2 text-left text-control hover:bg-hover"
      >
        {entry.title}
      </button>
      <OutlineEntries entries={entry.entries} depth={depth + 1} choose={choose} />
    </div>
  ));
}

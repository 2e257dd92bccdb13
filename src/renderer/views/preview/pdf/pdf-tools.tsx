/*
 * Builds the tools of an open PDF from its reader and the state that reader reported. Paging and
 * zooming go straight to the reader, and the new page or scale comes back through the state prop.
 * The outline button is there only when the document has entries, and choosing one closes the
 * popover before the reader follows it.
 */
import { ListTree } from "lucide-react";
import { useState } from "react";
import { IconButton } from "../../../ui/icon-button";
import { Popover } from "../../../ui/popover";
import { PaperTools } from "../paper-tools";
import type { OutlineEntry, PdfReader, PdfState } from "./pdf-reader";

interface PdfToolsProps {
  reader: PdfReader;
  state: PdfState;
  outline: readonly OutlineEntry[];
}

export function PdfTools({ reader, state, outline }: PdfToolsProps) {
  const { page, pageCount, scale, fitsWidth } = state;
  // They can be taken off the reader because they work on variables of its closure and never use
  // this.
  const { goTo, zoom, fitWidth } = reader;
  return (
    <>
      {outline.length > 0 && <Outline entries={outline} follow={reader.follow} />}
      <PaperTools
        pages={{ page, pageCount, goTo }}
        scale={scale}
        fitsWidth={fitsWidth}
        zoom={zoom}
        fitWidth={fitWidth}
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

/**
 * Renders itself again for the entries below each entry and ends where there are none. The indent
 * grows by 16 pixels a level: 8, 24, 40.
 */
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

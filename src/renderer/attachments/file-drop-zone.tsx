import { useState, type ComponentProps, type DragEvent } from "react";

interface FileDropZoneProps extends ComponentProps<"div"> {
  onFiles(files: File[], folders: File[]): void;
  /** What a drop of files does. */
  hint?: string;
  /** What else it takes: a kind of data that rows of this page are dragged as. */
  rows?: { type: string; hint: string; onDrop(data: string): void };
}

/** Takes the files that are dropped on it. Of two zones within each other, the inner one does. */
export function FileDropZone({ onFiles, rows, className = "", children, ...props }: FileDropZoneProps) {
  const { hint: hintForFiles = "松开以添加附件", ...element } = props;
  const [hint, setHint] = useState<string>();

  /** Answers what a drop would do, if it is for this zone. */
  function claim(event: DragEvent): string | undefined {
    const zone = event.target instanceof Element && event.target.closest("[data-file-drop]");
    const { types } = event.dataTransfer;
    const deed = rows && types.includes(rows.type) ? rows.hint : types.includes("Files") && hintForFiles;
    if (zone !== event.currentTarget || !deed) return undefined;
    // On the way down, so that an editor within does not take the drop for text.
    event.preventDefault();
    event.stopPropagation();
    return deed;
  }

  function onDrop(event: DragEvent<HTMLElement>): void {
    setHint(undefined);
    if (!claim(event)) return;
    if (rows && event.dataTransfer.types.includes(rows.type)) return rows.onDrop(event.dataTransfer.getData(rows.type));
    const files: File[] = [];
    const folders: File[] = [];
    for (const item of event.dataTransfer.items) {
      const file = item.getAsFile();
      if (!file) continue;
      if (item.webkitGetAsEntry()?.isDirectory) folders.push(file);
      else files.push(file);
    }
    onFiles(files, folders);
    // Whoever gives files says next what they are for. Below the messages, of which one can be open for changes.
    [...event.currentTarget.querySelectorAll<HTMLElement>("[role=textbox]")].at(-1)?.focus();
  }

  return (
    <div
      {...element}
      data-file-drop
      onDragOverCapture={(event) => setHint(claim(event))}
      onDragLeave={({ currentTarget, relatedTarget }) => {
        if (!currentTarget.contains(relatedTarget as Node | null)) setHint(undefined);
      }}
      onDropCapture={onDrop}
      className={`relative ${className}`}
    >
      {children}
      {hint && (
        <div className="pointer-events-none absolute inset-1 z-20 flex animate-appear items-center justify-center rounded-lg border-2 border-dashed border-primary bg-primary-soft/90 text-body font-medium text-primary">
          {hint}
        </div>
      )}
    </div>
  );
}

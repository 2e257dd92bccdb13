import { useState, type ComponentProps, type DragEvent } from "react";

interface FileDropZoneProps extends ComponentProps<"div"> {
  onFiles(files: File[], folders: string[]): void;
}

/** Takes the files that are dropped on it. Of two zones within each other, the inner one does. */
export function FileDropZone({ onFiles, className, children, ...element }: FileDropZoneProps) {
  const [isOver, setIsOver] = useState(false);

  function claim(event: DragEvent): boolean {
    const zone = event.target instanceof Element && event.target.closest("[data-file-drop]");
    if (zone !== event.currentTarget || !event.dataTransfer.types.includes("Files")) return false;
    // On the way down, so that an editor within does not take the drop for text.
    event.preventDefault();
    event.stopPropagation();
    return true;
  }

  function onDrop(event: DragEvent): void {
    setIsOver(false);
    if (!claim(event)) return;
    const files: File[] = [];
    const folders: string[] = [];
    for (const item of event.dataTransfer.items) {
      const file = item.getAsFile();
      if (!file) continue;
      if (item.webkitGetAsEntry()?.isDirectory) folders.push(file.name);
      else files.push(file);
    }
    onFiles(files, folders);
  }

  return (
    <div
      {...element}
      data-file-drop
      onDragOverCapture={(event) => setIsOver(claim(event))}
      onDragLeave={({ currentTarget, relatedTarget }) => {
        if (!currentTarget.contains(relatedTarget as Node | null)) setIsOver(false);
      }}
      onDropCapture={onDrop}
      className={`relative ${className}`}
    >
      {children}
      {isOver && (
        <div className="pointer-events-none absolute inset-1 z-20 flex animate-appear items-center justify-center rounded-lg border-2 border-dashed border-primary bg-primary-soft/90 text-body font-medium text-primary">
          松开以添加附件
        </div>
      )}
    </div>
  );
}

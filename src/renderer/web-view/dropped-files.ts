/*
 * Turns drags of files over the board into "drag" messages for the page. Until the drop these
 * carry place and modifiers but no files; the paths follow with the drop, once they have been
 * looked up.
 */
import type { ViewDrag } from "@riziro/shared/web-view";
import { desktopAPI } from "../lib/desktop-api";
import type { Send } from "./connection";
import { modifiersOf } from "./view-key";

/** Files of this computer that the person drops on the page. */
export function followDroppedFiles(board: HTMLElement, { signal, send }: { signal: AbortSignal; send: Send }): void {
  const tell = (event: ViewDrag["event"], happened: DragEvent, files: string[] = []) => {
    const { offsetX: x, offsetY: y } = happened;
    send({ kind: "drag", event, x, y, modifiers: modifiersOf(happened), files });
  };
  const names = { dragenter: "entered", dragover: "moved", dragleave: "left" } as const;

  for (const [name, event] of Object.entries(names)) {
    board.addEventListener(
      name,
      (happened) => {
        const drag = happened as DragEvent;
        // Before the drop a browser tells the types of a drag but not its files.
        if (!drag.dataTransfer?.types.includes("Files")) return;
        // Unless this is prevented, the browser does not take the board as a place to drop on.
        drag.preventDefault();
        drag.stopPropagation();
        drag.dataTransfer.dropEffect = "copy";
        tell(event, drag);
      },
      { signal },
    );
  }
  async function drop(event: DragEvent, files: readonly File[]): Promise<void> {
    const paths = await Promise.all(files.map((file) => desktopAPI.getPathForFile(file)));
    tell("dropped", event, paths.filter(Boolean));
  }
  board.addEventListener(
    "drop",
    (event) => {
      // Copied before anything is awaited, because the browser empties the transfer after the
      // event.
      const files = [...(event.dataTransfer?.files ?? [])];
      if (files.length === 0) return;
      event.preventDefault();
      event.stopPropagation();
      void drop(event, files);
    },
    { signal },
  );
}

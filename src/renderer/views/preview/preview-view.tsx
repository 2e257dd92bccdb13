import type { FileAccess } from "@riziro/shared/messages";
import { createContext, use, type ReactNode } from "react";
import { createPortal } from "react-dom";

/** What every view of a file gets. */
export interface PreviewViewProps {
  /** As the host can find it with this access. */
  filePath: string;
  access: FileAccess;
  /** Another one whenever the file has changed: the view reads it again, and the reader keeps their place. */
  revision: string;
  size: number;
  isReadOnly: boolean;
}

/** Where the header of the tab or window holds the controls of the view below it. */
export const PreviewToolsPlace = createContext<HTMLElement | null>(null);

/** A view's own controls (zoom, pages, modes), drawn in the header above it. */
export function PreviewTools({ children }: { children: ReactNode }): ReactNode {
  const place = use(PreviewToolsPlace);
  return place && createPortal(children, place);
}

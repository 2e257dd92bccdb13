import { createContext, use, type ReactNode } from "react";
import { createPortal } from "react-dom";

/** Where the bar above a section has room for its buttons. */
export const SectionActionsPlace = createContext<HTMLElement | null>(null);

/** The buttons of a section, which stand in the bar above it. */
export function SectionActions({ children }: { children: ReactNode }) {
  const place = use(SectionActionsPlace);
  return place && createPortal(children, place);
}

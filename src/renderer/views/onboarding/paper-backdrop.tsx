/*
 * Fills its container with a decorative paper background whose look comes from the stylesheet.
 */
import { useAtomValue } from "jotai";
import { themeLookAtom } from "../../state/theme/theme-state";
import "./paper.css";

/** Lies under what welcomes the person. */
export function PaperBackdrop({ tone, drift = false }: { tone?: "light" | "dark"; drift?: boolean }) {
  // The theme's tone is used only where the caller gives none.
  const look = useAtomValue(themeLookAtom);
  // False becomes undefined so that React leaves the attribute out; it would otherwise write
  // "false", and a selector for its mere presence would still match.
  return (
    <div
      aria-hidden
      data-paper-tone={tone ?? look.tone}
      data-drifting={drift || undefined}
      className="paper pointer-events-none absolute inset-0"
    />
  );
}

import { ChevronRight } from "lucide-react";

/** One step on the way to an answer: a quiet line that opens. */
export const stepLine =
  "-ml-1 flex h-7 max-w-full min-w-0 items-center gap-1.5 rounded-sm px-1 text-start text-control whitespace-nowrap text-muted-foreground tabular-nums transition-colors live:hover:text-foreground [&>svg]:size-4 [&>svg]:shrink-0";

/** What belongs to the line above it. */
export const stepIndent = "ml-1.75 border-l-2 border-border pl-3.25";

export function Arrow({ isOpen }: { isOpen: boolean }) {
  return <ChevronRight aria-hidden className={`opacity-70 transition-transform ${isOpen ? "rotate-90" : ""}`} />;
}

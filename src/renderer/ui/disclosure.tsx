import { ChevronRight } from "lucide-react";
import { Collapsible } from "radix-ui";
import type { ReactNode } from "react";

interface DisclosureProps {
  title: string;
  /** Open from the start, for what has been changed inside. */
  isOpenAtFirst?: boolean;
  /** Its content is there also while it is closed, so that a search finds it. */
  isSearched?: boolean;
  children: ReactNode;
}

/** What few people need, out of the way until they ask for it. */
export function Disclosure({ title, isOpenAtFirst, isSearched, children }: DisclosureProps) {
  return (
    <Collapsible.Root defaultOpen={isOpenAtFirst}>
      <Collapsible.Trigger className="group -ml-1 flex items-center gap-1 rounded-sm py-1 pr-2 text-start text-control text-muted-foreground transition-colors hover:text-foreground">
        <ChevronRight aria-hidden className="size-4 shrink-0 transition-transform group-data-[state=open]:rotate-90" />
        {title}
      </Collapsible.Trigger>
      <Collapsible.Content
        forceMount={isSearched || undefined}
        className="pt-2 data-[state=closed]:hidden data-[state=open]:animate-appear"
      >
        {children}
      </Collapsible.Content>
    </Collapsible.Root>
  );
}

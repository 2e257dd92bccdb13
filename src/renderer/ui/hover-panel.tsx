import { HoverCard } from "radix-ui";
import { useRef, useState, type PointerEvent, type ReactElement, type ReactNode } from "react";
import { floatingSurface } from "./floating";

interface HoverPanelProps {
  /** One element that takes a ref and event handlers. */
  trigger: ReactElement;
  /** Is drawn only while the panel shows. */
  children: ReactNode;
}

/** Tells more about what the pointer rests on. It holds no controls: nobody who works with keys misses anything. */
export function HoverPanel({ trigger, children }: HoverPanelProps) {
  const [isOpen, setIsOpen] = useState(false);
  /** Whoever has pressed here knows where they are, until they come back. */
  const isQuiet = useRef(false);
  return (
    <HoverCard.Root
      open={isOpen}
      onOpenChange={(open) => setIsOpen(open && !isQuiet.current)}
      openDelay={500}
      closeDelay={120}
    >
      <HoverCard.Trigger
        asChild
        onFocus={(event) => event.preventDefault()}
        onPointerDown={() => {
          isQuiet.current = true;
          setIsOpen(false);
        }}
        onPointerLeave={(event: PointerEvent) => (isQuiet.current = event.buttons > 0)}
      >
        {trigger}
      </HoverCard.Trigger>
      <HoverCard.Portal>
        <HoverCard.Content
          side="bottom"
          align="start"
          sideOffset={4}
          collisionPadding={8}
          className={`${floatingSurface} max-h-[min(420px,60vh)] w-70 origin-(--radix-hover-card-content-transform-origin) overflow-y-auto p-3`}
        >
          {children}
        </HoverCard.Content>
      </HoverCard.Portal>
    </HoverCard.Root>
  );
}

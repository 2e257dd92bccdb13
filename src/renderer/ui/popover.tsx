import { Popover as Radix } from "radix-ui";
import type { ReactElement, ReactNode } from "react";
import { leaveEscapeToText } from "./escape-key";
import { floatingSurface } from "./floating";

interface PopoverProps {
  /** The button that opens it. */
  trigger: ReactElement;
  /** What it is about, for screen readers. */
  label: string;
  side?: "top" | "bottom" | "left" | "right";
  align?: "start" | "center" | "end";
  /** Only for who must open or close it from outside. */
  isOpen?: boolean;
  onOpenChange?(isOpen: boolean): void;
  children: ReactNode;
}

/** A small surface with controls of its own, beside the button that opened it. */
export function Popover({ trigger, label, side, align = "start", isOpen, onOpenChange, children }: PopoverProps) {
  return (
    <Radix.Root open={isOpen} onOpenChange={onOpenChange}>
      <Radix.Trigger asChild>{trigger}</Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          aria-label={label}
          side={side}
          align={align}
          sideOffset={4}
          collisionPadding={8}
          onEscapeKeyDown={leaveEscapeToText}
          className={`${floatingSurface} max-h-(--radix-popover-content-available-height) w-72 origin-(--radix-popover-content-transform-origin) overflow-y-auto p-3`}
        >
          {children}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}

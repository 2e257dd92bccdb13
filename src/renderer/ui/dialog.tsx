import { cva } from "class-variance-authority";
import { X } from "lucide-react";
import { Dialog as Radix } from "radix-ui";
import type { ReactNode } from "react";
import { IconButton } from "./icon-button";

const look = cva(
  "fixed top-1/2 left-1/2 z-50 flex max-h-[calc(100%-32px)] w-[calc(100%-32px)] -translate-1/2 flex-col rounded-lg bg-popover text-control text-foreground shadow-floating outline-none data-[state=open]:animate-rise data-[state=closed]:animate-leave",
  { variants: { size: { small: "max-w-105", medium: "max-w-140", large: "max-w-180" } } },
);

interface DialogProps {
  isOpen: boolean;
  /** The user wants to leave: Escape, a click outside, or the close button. Whoever owns the dialog decides. */
  onClose(): void;
  title: string;
  description?: ReactNode;
  size?: "small" | "medium" | "large";
  /** Buttons, the one to do next last. */
  actions?: ReactNode;
  children?: ReactNode;
}

export function Dialog({ isOpen, onClose, title, description, size = "medium", actions, children }: DialogProps) {
  return (
    <Radix.Root open={isOpen} onOpenChange={(open) => !open && onClose()}>
      <Radix.Portal>
        <Radix.Overlay className="fixed inset-0 z-50 bg-scrim data-[state=open]:animate-appear data-[state=closed]:animate-leave" />
        <Radix.Content className={look({ size })} {...(!description && { "aria-describedby": undefined })}>
          <header className="flex items-start gap-3 pt-4 pr-3 pl-5">
            <div className="min-w-0 flex-1">
              <Radix.Title className="text-body font-semibold wrap-anywhere">{title}</Radix.Title>
              {description && (
                <Radix.Description className="mt-1 wrap-anywhere text-muted-foreground">
                  {description}
                </Radix.Description>
              )}
            </div>
            <IconButton label="关闭" icon={<X />} size="small" onClick={onClose} />
          </header>
          {children && <div className="min-h-0 flex-1 overflow-y-auto px-5 py-4">{children}</div>}
          {actions && <footer className="flex flex-wrap justify-end gap-2 px-5 pt-1 pb-4">{actions}</footer>}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}

import { cva, type VariantProps } from "class-variance-authority";
import { Dialog as Radix } from "radix-ui";
import { useRef, type ReactNode } from "react";
import { leaveEscapeToText } from "./escape-key";

const look = cva(
  "fixed top-1/2 left-1/2 z-50 flex max-h-[calc(100%-32px)] w-[calc(100%-32px)] -translate-1/2 flex-col overflow-hidden rounded-lg text-control text-foreground shadow-floating outline-none data-[state=closed]:animate-leave data-[state=open]:animate-rise",
  {
    variants: {
      size: {
        small: "max-w-105 bg-popover",
        medium: "max-w-140 bg-popover",
        large: "max-w-180 bg-popover",
        /** A room of its own, such as the settings. */
        room: "h-180 max-w-250 bg-background",
      },
    },
  },
);

export type DialogSize = NonNullable<VariantProps<typeof look>["size"]>;

interface DialogFrameProps {
  isOpen: boolean;
  onClose(): void;
  size: DialogSize;
  role?: "dialog" | "alertdialog";
  hasDescription: boolean;
  onOpenAutoFocus?(event: Event): void;
  onClosed?(): void;
  children: ReactNode;
}

/** What all dialogs have in common: they lie over the dimmed page and keep the focus until they are left. */
export function DialogFrame({ isOpen, onClose, size, hasDescription, children, ...props }: DialogFrameProps) {
  const opener = useRef<HTMLElement>(null);
  return (
    <Radix.Root open={isOpen} onOpenChange={(open) => !open && onClose()}>
      <Radix.Portal>
        <Radix.Overlay className="fixed inset-0 z-50 bg-scrim data-[state=closed]:animate-leave data-[state=open]:animate-appear" />
        <Radix.Content
          role={props.role ?? "dialog"}
          {...(!hasDescription && { "aria-describedby": undefined })}
          // Web pages that the window shows step aside for it.
          data-browser-blocking
          onOpenAutoFocus={(event) => {
            opener.current = document.activeElement as HTMLElement | null;
            props.onOpenAutoFocus?.(event);
          }}
          onCloseAutoFocus={() => {
            opener.current?.focus();
            props.onClosed?.();
          }}
          onEscapeKeyDown={leaveEscapeToText}
          onInteractOutside={(event) => {
            // Notices lie over the dialog and are mostly about it.
            if (event.target instanceof Element && event.target.closest("[data-sonner-toast]")) event.preventDefault();
          }}
          className={look({ size })}
        >
          {children}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}

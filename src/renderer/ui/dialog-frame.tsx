import { cva, type VariantProps } from "class-variance-authority";
import { Dialog as Radix } from "radix-ui";
import { useInsertionEffect, useLayoutEffect, useRef, type ReactNode, type RefObject } from "react";
import { holdKeysUntilNoticed, isWrittenIn } from "../lib/keys-without-place";
import { leaveEscapeToText } from "./escape-key";
import { NamedByRow } from "./field";
import { rememberFocus } from "./return-focus";

const centred =
  "top-1/2 left-1/2 max-h-[calc(100%-32px)] w-[calc(100%-32px)] -translate-1/2 overflow-hidden rounded-lg data-[state=open]:animate-rise";

const look = cva(
  "fixed z-50 flex flex-col text-control text-foreground shadow-floating outline-none data-[state=closed]:animate-leave",
  {
    variants: {
      size: {
        small: [centred, "max-w-105 bg-popover"],
        medium: [centred, "max-w-140 bg-popover"],
        large: [centred, "max-w-180 bg-popover"],
        /** A room of its own, such as the settings. */
        room: [centred, "h-180 max-w-250 solid-background"],
        sheet: "inset-y-0 right-0 max-w-[calc(100%-32px)] bg-popover data-[state=open]:animate-appear",
      },
    },
  },
);

export type DialogSize = NonNullable<VariantProps<typeof look>["size"]>;

interface DialogFrameProps {
  isOpen: boolean;
  onClose(): void;
  size: DialogSize;
  /** Of a sheet, in pixels. */
  width?: number;
  role?: "dialog" | "alertdialog";
  hasDescription: boolean;
  testId?: string | undefined;
  /** Escape or a click beside it is about to close it. Prevent its default to keep it open. */
  onLeaving?(event: Event): void;
  onOpenAutoFocus?(event: Event): void;
  onClosed?(): void;
  children: ReactNode;
}

/** A dialog under this one has taken back the focus that `autoFocus` gave. */
function focusFirstField(event: Event): void {
  const field = (event.target as HTMLElement).querySelector<HTMLInputElement>("[data-first-focus]");
  if (!field) return;
  event.preventDefault();
  field.select();
  field.focus();
}

/** Shows nothing. What it does at its end comes before React takes the dialog that it stands in out of the page. */
export function FocusPasser({ to }: { to: RefObject<ReturnType<typeof rememberFocus> | null> }) {
  const place = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => {
    const dialog = place.current!.closest("[data-dialog-size]");
    const passOn = () => to.current?.passOn(dialog);
    return passOn;
  }, [to]);
  return <span ref={place} hidden />;
}

/**
 * What all dialogs have in common: they lie over the dimmed page and keep the focus until they are left. One that opens in
 * the middle of a sentence, since it had to wait for something, is not answered by the rest of that.
 */
export function DialogFrame({ isOpen, onClose, size, hasDescription, children, ...props }: DialogFrameProps) {
  const formerFocus = useRef<ReturnType<typeof rememberFocus>>(null);
  const isOverSentence = useRef(false);
  // A field with `autoFocus` takes the focus before anything else here is told.
  useInsertionEffect(() => {
    if (!isOpen) return;
    formerFocus.current = rememberFocus();
    isOverSentence.current = document.activeElement !== null && isWrittenIn(document.activeElement);
  }, [isOpen]);
  return (
    <Radix.Root open={isOpen} onOpenChange={(open) => !open && onClose()}>
      <Radix.Portal>
        <Radix.Overlay
          className="fixed inset-0 z-50 bg-scrim data-[state=closed]:animate-leave data-[state=open]:animate-appear"
          // A press beside a dialog that stays leaves the focus in it.
          onMouseDown={(event) => event.preventDefault()}
        />
        <Radix.Content
          role={props.role ?? "dialog"}
          {...(!hasDescription && { "aria-describedby": undefined })}
          // Web pages that the window shows step aside for it.
          data-browser-blocking
          data-dialog-size={size}
          data-testid={props.testId}
          onOpenAutoFocus={(event) => {
            formerFocus.current = rememberFocus();
            props.onOpenAutoFocus?.(event);
            if (!event.defaultPrevented) focusFirstField(event);
            if (isOverSentence.current) holdKeysUntilNoticed();
          }}
          onCloseAutoFocus={() => {
            formerFocus.current?.giveBack();
            props.onClosed?.();
          }}
          onEscapeKeyDown={(event) => {
            leaveEscapeToText(event);
            props.onLeaving?.(event);
          }}
          onInteractOutside={(event) => {
            // Notices lie over the dialog and are mostly about it.
            if (event.target instanceof Element && event.target.closest("[data-sonner-toast]")) event.preventDefault();
            props.onLeaving?.(event);
          }}
          className={look({ size })}
          style={{ width: props.width }}
        >
          {/* The row from which it was opened names nothing in it. */}
          <NamedByRow value={null}>{children}</NamedByRow>
          <FocusPasser to={formerFocus} />
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}

import { Popover as Radix } from "radix-ui";
import type { ReactElement, ReactNode } from "react";
import { leaveEscapeToText } from "./escape-key";
import { floatingSurface } from "./floating";
import { useWritingGuard } from "./writing-guard";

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
  /** It holds a list, which reaches its edges and scrolls by itself. */
  isList?: boolean;
  /** It continues a row of tools: it is as wide as they are, and a click that opens it leaves the focus alone. */
  isToolRow?: boolean;
  /** It is as wide as what it holds, which is no text. */
  isSnug?: boolean;
  /** It asks before it takes away what was written in it. `onOpenChange` closes it. */
  isForm?: boolean;
  /** Only the person closes it: what they do in it moves the focus elsewhere. */
  staysOpen?: boolean;
  /** The popover has gone. Who answers true has put the focus somewhere, and the button does not get it back. */
  takesFocus?(): boolean;
  children: ReactNode;
}

/** A small surface with controls of its own, beside the button that opened it. */
export function Popover(props: PopoverProps) {
  const { trigger, label, side, align = "start", isOpen, onOpenChange, isList, takesFocus, children } = props;
  const room = isList
    ? "flex max-h-[min(var(--radix-popover-content-available-height),420px)] w-84 flex-col"
    : props.isToolRow
      ? "flex flex-wrap gap-0.5 p-1"
      : `max-h-(--radix-popover-content-available-height) overflow-y-auto p-3 ${props.isSnug ? "" : "w-72"}`;
  const writing = useWritingGuard(() => onOpenChange?.(false));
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
          onOpenAutoFocus={(event) => {
            // A list that is searched does not take the focus itself.
            const list = isList && (event.target as Element).querySelector<HTMLElement>("[role=listbox][tabindex='0']");
            if (list) list.focus();
            if (list || (props.isToolRow && !document.querySelector(":focus-visible"))) event.preventDefault();
          }}
          onCloseAutoFocus={(event) => takesFocus?.() && event.preventDefault()}
          onFocusOutside={(event) => props.staysOpen && event.preventDefault()}
          onEscapeKeyDown={(event) => {
            leaveEscapeToText(event);
            if (props.isForm) writing.keep(event);
          }}
          onInteractOutside={props.isForm ? writing.keep : undefined}
          {...writing.marks}
          className={`${floatingSurface} ${room} origin-(--radix-popover-content-transform-origin)`}
        >
          {children}
          {props.isForm && writing.question}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}

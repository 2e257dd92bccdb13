import { X } from "lucide-react";
import { Dialog as Radix } from "radix-ui";
import type { ReactNode } from "react";
import { DialogFrame } from "./dialog-frame";
import { IconButton } from "./icon-button";
import { WidthHandle } from "./width-handle";

const NARROWEST = 360;
const WIDEST = 1200;

interface SheetProps {
  isOpen: boolean;
  onClose(): void;
  icon: ReactNode;
  title: string;
  description: string;
  width: number;
  onWidthChange(width: number): void;
  children: ReactNode;
}

/** A dialog along the right edge of the window, as wide as the user drags it. What it changes stays in sight. */
export function Sheet({ isOpen, onClose, icon, title, description, onWidthChange, children, ...props }: SheetProps) {
  const width = Math.max(NARROWEST, Math.min(WIDEST, props.width));
  return (
    <DialogFrame
      isOpen={isOpen}
      onClose={onClose}
      width={width}
      size="sheet"
      hasDescription
      onOpenAutoFocus={(event) => {
        // The content of the sheet may still be loading, and takes the focus from here.
        event.preventDefault();
        (event.target as HTMLElement).focus();
      }}
    >
      <header className="shrink-0 border-b border-border px-5 py-4 pr-12">
        <Radix.Title className="flex items-center gap-2 text-body font-semibold [&>svg]:size-4">
          {icon}
          {title}
        </Radix.Title>
        <Radix.Description className="mt-1 text-caption text-muted-foreground">{description}</Radix.Description>
      </header>
      {children}
      <span className="absolute top-3 right-3 flex">
        <IconButton label="关闭" icon={<X />} size="small" onClick={() => onClose()} />
      </span>
      <WidthHandle
        label="面板宽度"
        edge="left"
        width={width}
        narrowest={NARROWEST}
        widest={WIDEST}
        onChange={onWidthChange}
      />
    </DialogFrame>
  );
}

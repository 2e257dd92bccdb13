import { X } from "lucide-react";
import { Dialog as Radix } from "radix-ui";
import type { ReactNode } from "react";
import { DialogFrame } from "../../ui/dialog-frame";
import { IconButton } from "../../ui/icon-button";

const WIDTH = 480;

interface PlanningDrawerProps {
  /** What it shows: "Todo 详情". */
  label: string;
  onClose(): void;
  /** Stays below while the content scrolls. */
  footer?: ReactNode;
  children: ReactNode;
}

/** Details beside the list or calendar that they belong to. */
export function PlanningDrawer({ label, onClose, footer, children }: PlanningDrawerProps) {
  return (
    <DialogFrame
      isOpen
      onClose={onClose}
      size="sheet"
      width={WIDTH}
      hasDescription={false}
      // Where no field takes the keyboard, the drawer does: the first button would show its tooltip.
      onOpenAutoFocus={(event) => {
        event.preventDefault();
        (event.target as HTMLElement).focus();
      }}
    >
      <header className="flex shrink-0 items-center justify-between px-5 pt-4 pb-1">
        <Radix.Title className="text-caption text-muted-foreground">{label}</Radix.Title>
        <IconButton label={`关闭${label}`} tooltip="关闭 (Esc)" icon={<X />} size="small" onClick={onClose} />
      </header>
      <div className="flex min-h-0 flex-1 flex-col gap-5 overflow-y-auto px-5 pb-5">{children}</div>
      {footer && (
        <footer className="flex shrink-0 flex-wrap items-center gap-2 border-t border-border px-5 py-3">
          {footer}
        </footer>
      )}
    </DialogFrame>
  );
}

import { AlertDialog } from "radix-ui";
import type { ReactNode } from "react";
import { Button } from "./button";

interface ConfirmationProps {
  isOpen: boolean;
  title: string;
  /** What will happen, and whether it can be taken back. */
  description: ReactNode;
  /** Names the deed: "删除渠道", never "确定". */
  confirmLabel: string;
  tone?: "neutral" | "danger";
  isBusy?: boolean;
  onConfirm(): void;
  onCancel(): void;
  cancelLabel?: string;
  /** A third way out, between the two. */
  alternative?: ReactNode;
}

/** Asks before something that matters. It stays open while the deed runs; whoever owns it closes it. */
export function Confirmation(props: ConfirmationProps) {
  const { isBusy = false } = props;
  return (
    <AlertDialog.Root open={props.isOpen} onOpenChange={(open) => !open && !isBusy && props.onCancel()}>
      <AlertDialog.Portal>
        <AlertDialog.Overlay className="fixed inset-0 z-50 bg-scrim data-[state=open]:animate-appear data-[state=closed]:animate-leave" />
        <AlertDialog.Content className="fixed top-1/2 left-1/2 z-50 w-[calc(100%-32px)] max-w-105 -translate-1/2 rounded-lg bg-popover p-5 text-control text-foreground shadow-floating outline-none data-[state=open]:animate-rise data-[state=closed]:animate-leave">
          <AlertDialog.Title className="text-body font-semibold wrap-anywhere">{props.title}</AlertDialog.Title>
          <AlertDialog.Description className="mt-1.5 wrap-anywhere text-muted-foreground">
            {props.description}
          </AlertDialog.Description>
          <footer className="mt-5 flex flex-wrap justify-end gap-2">
            <AlertDialog.Cancel asChild>
              <Button disabled={isBusy}>{props.cancelLabel ?? "取消"}</Button>
            </AlertDialog.Cancel>
            {props.alternative}
            <Button kind="primary" tone={props.tone} isBusy={isBusy} onClick={props.onConfirm}>
              {props.confirmLabel}
            </Button>
          </footer>
        </AlertDialog.Content>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  );
}

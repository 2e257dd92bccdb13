import { Dialog as Radix } from "radix-ui";
import { useRef, type ReactNode } from "react";
import { Button } from "./button";
import { DialogFrame } from "./dialog-frame";

export interface ConfirmationProps {
  isOpen: boolean;
  title: string;
  /** What will happen, and whether it can be taken back. */
  description: ReactNode;
  /** Why it has not worked so far. */
  failure?: string | null | undefined;
  /** Names the deed: "删除渠道", never "确定". */
  confirmLabel: string;
  confirmTestId?: string | undefined;
  tone?: "neutral" | "danger";
  isBusy?: boolean;
  onConfirm(): void;
  onCancel(): void;
  /** The dialog has gone, and the focus is back where it was, if that is still there. */
  onClosed?(): void;
  cancelLabel?: string;
  /** A third way out, between the two. */
  alternative?: ReactNode;
  /** Either way something is lost, so Enter alone decides nothing. */
  startsAtCancel?: boolean;
}

/** Asks before something that matters. It stays open while the deed runs; whoever owns it closes it. */
export function Confirmation(props: ConfirmationProps) {
  const { isBusy = false } = props;
  const first = useRef<HTMLButtonElement>(null);
  return (
    <DialogFrame
      isOpen={props.isOpen}
      onClose={() => !isBusy && props.onCancel()}
      size="small"
      role="alertdialog"
      hasDescription
      onClosed={props.onClosed}
      onOpenAutoFocus={(event) => {
        event.preventDefault();
        first.current?.focus();
      }}
    >
      <div className="min-h-0 overflow-y-auto px-5 pt-5">
        <Radix.Title className="text-body font-semibold wrap-anywhere">{props.title}</Radix.Title>
        <Radix.Description asChild>
          <div className="mt-1.5 wrap-anywhere text-muted-foreground">
            {props.description}
            {props.failure && (
              <span role="alert" className="mt-2 block text-danger">
                {props.failure}
              </span>
            )}
          </div>
        </Radix.Description>
      </div>
      <footer className="flex shrink-0 flex-wrap justify-end gap-2 p-5">
        <Button ref={props.startsAtCancel ? first : undefined} disabled={isBusy} onClick={() => props.onCancel()}>
          {props.cancelLabel ?? "取消"}
        </Button>
        {props.alternative}
        <Button
          ref={props.startsAtCancel ? undefined : first}
          data-testid={props.confirmTestId}
          kind="primary"
          tone={props.tone}
          isBusy={isBusy}
          onClick={() => props.onConfirm()}
        >
          {props.confirmLabel}
        </Button>
      </footer>
    </DialogFrame>
  );
}

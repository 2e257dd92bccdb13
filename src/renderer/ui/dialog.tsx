import { X } from "lucide-react";
import { Dialog as Radix } from "radix-ui";
import type { FormEvent, ReactNode } from "react";
import { DialogFrame, type DialogSize } from "./dialog-frame";
import { IconButton } from "./icon-button";
import { useWritingGuard } from "./writing-guard";

export interface DialogProps {
  isOpen: boolean;
  /** The user wants to leave: Escape, a click outside, or the close button. Whoever owns the dialog decides. */
  onClose(): void;
  title: string;
  description?: ReactNode;
  size?: DialogSize;
  testId?: string;
  /** The children fill the whole surface; the title and description are for screen readers only. */
  isBare?: boolean;
  /** Buttons, the one to do next last. */
  actions?: ReactNode;
  /** Enter in a field, or a button of the type "submit". */
  onSubmit?(form: HTMLFormElement): void;
  /** `onClose` asks before something written is lost; otherwise such a form does so itself. */
  asksBeforeLoss?: boolean;
  /** Prevent its default to put the focus elsewhere than on the first control. */
  onOpenAutoFocus?(event: Event): void;
  /** The dialog has gone, and the focus is back where it was, if that is still there. */
  onClosed?(): void;
  children?: ReactNode;
}

export function Dialog({ title, description, size = "medium", isBare, ...props }: DialogProps) {
  const { isOpen, onClose, onClosed, onOpenAutoFocus, testId } = props;
  const writing = useWritingGuard(onClose);
  const isGuarded = props.onSubmit !== undefined && !props.asksBeforeLoss;
  return (
    <DialogFrame
      isOpen={isOpen}
      onClose={onClose}
      onClosed={onClosed}
      onOpenAutoFocus={onOpenAutoFocus}
      size={size}
      testId={testId}
      onLeaving={isGuarded ? writing.keep : undefined}
      hasDescription={Boolean(description)}
    >
      {isBare ? (
        <>
          <Radix.Title className="sr-only">{title}</Radix.Title>
          {description && <Radix.Description className="sr-only">{description}</Radix.Description>}
          {props.children}
        </>
      ) : (
        <>
          <header className="shrink-0 px-5 pt-4 pr-12">
            <Radix.Title className="text-body font-semibold wrap-anywhere">{title}</Radix.Title>
            {description && (
              <Radix.Description asChild>
                <div className="mt-1 wrap-anywhere text-muted-foreground">{description}</div>
              </Radix.Description>
            )}
          </header>
          <div {...writing.marks} className="contents">
            <DialogBody {...props} />
          </div>
          {isGuarded && writing.question}
          {/* Last in order, so that the first focus is on the content. */}
          <span className="absolute top-3 right-3 flex">
            <IconButton label="关闭" icon={<X />} size="small" onClick={() => onClose()} />
          </span>
        </>
      )}
    </DialogFrame>
  );
}

function DialogBody({ onSubmit, actions, children }: Pick<DialogProps, "onSubmit" | "actions" | "children">) {
  const body = (
    <>
      {children && <div className="min-h-0 flex-1 overflow-y-auto px-5 py-4">{children}</div>}
      {actions && <footer className="flex shrink-0 flex-wrap justify-end gap-2 px-5 pt-1 pb-4">{actions}</footer>}
    </>
  );
  if (!onSubmit) return body;
  const submit = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    onSubmit(event.currentTarget);
  };
  return (
    <form onSubmit={submit} className="flex min-h-0 flex-1 flex-col">
      {body}
    </form>
  );
}

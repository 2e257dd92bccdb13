import { Button } from "./button";
import { Dialog, type DialogProps } from "./dialog";

interface FormDialogProps extends Omit<DialogProps, "isBare" | "actions" | "onSubmit"> {
  /** Names the deed: "创建", never "确定". */
  submitLabel?: string;
  /** Something is still missing otherwise. Enter does no more than the button. */
  canSubmit?: boolean;
  isBusy: boolean;
  onSubmit(): void;
}

/** Asks for something. It stays open while that is taken; whoever owns it closes it. */
export function FormDialog({ submitLabel = "保存", canSubmit = true, isBusy, onSubmit, ...dialog }: FormDialogProps) {
  return (
    <Dialog
      {...dialog}
      onSubmit={(form) => {
        // What cannot be read is not in the form's values: they would be those from before.
        const unread = form.querySelector<HTMLElement>("[aria-invalid=true]");
        if (unread) unread.focus();
        else if (canSubmit) onSubmit();
      }}
      actions={
        <>
          <Button onClick={() => dialog.onClose()}>取消</Button>
          <Button type="submit" kind="primary" isBusy={isBusy} disabled={!canSubmit}>
            {submitLabel}
          </Button>
        </>
      }
    />
  );
}

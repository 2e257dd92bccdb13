/*
 * Puts a confirmation between a click and its action. The button only opens the dialog; onConfirm
 * is called from there, and cancelling just closes it. The same label serves both the button and
 * the confirming one.
 */
import { useState, type ReactNode } from "react";
import { Button } from "../../../ui/button";
import { Confirmation } from "../../../ui/confirmation";

interface ConfirmedButtonProps {
  label: string;
  title: string;
  /** What becomes of the phones. */
  description: ReactNode;
  isBusy: boolean;
  disabled?: boolean;
  onConfirm(): void;
}

/** For what cuts off phones that are at work: it asks first. */
export function ConfirmedButton({ label, title, description, isBusy, disabled, onConfirm }: ConfirmedButtonProps) {
  const [isAsking, setIsAsking] = useState(false);
  return (
    <>
      <Button isBusy={isBusy} disabled={disabled} onClick={() => setIsAsking(true)}>
        {label}
      </Button>
      <Confirmation
        isOpen={isAsking}
        title={title}
        description={description}
        confirmLabel={label}
        tone="danger"
        onConfirm={() => {
          // The dialog closes at once and does not wait for the action, whose progress shows on
          // the outer button through isBusy.
          setIsAsking(false);
          onConfirm();
        }}
        onCancel={() => setIsAsking(false)}
      />
    </>
  );
}

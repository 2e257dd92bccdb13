import { useState, type ReactNode } from "react";
import { useAction } from "../lib/use-action";
import { Confirmation, type ConfirmationProps } from "./confirmation";

interface AskingFirstProps extends Pick<ConfirmationProps, "title" | "description" | "confirmLabel" | "tone"> {
  /** What has not worked, in the person's words. */
  failure: string;
  /** The question stays until this is done, and also when it fails. */
  action(): Promise<void>;
  /** The button that asks. */
  children(ask: () => void): ReactNode;
}

/** A deed that needs a yes. */
export function AskingFirst({ failure, action, children, ...question }: AskingFirstProps) {
  const [isAsking, setIsAsking] = useState(false);
  const { run, isBusy } = useAction(failure, async () => {
    await action();
    setIsAsking(false);
  });
  return (
    <>
      {children(() => setIsAsking(true))}
      <Confirmation
        {...question}
        isOpen={isAsking}
        isBusy={isBusy}
        onConfirm={run}
        onCancel={() => setIsAsking(false)}
      />
    </>
  );
}

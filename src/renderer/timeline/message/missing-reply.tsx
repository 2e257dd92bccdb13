import { Button } from "../../ui/button";

interface MissingReplyProps {
  onResend: (() => void) | undefined;
  /** Why there is none. */
  children: string;
}

/** Stands where a reply would, and offers to ask again. */
export function MissingReply({ onResend, children }: MissingReplyProps) {
  return (
    <div className="flex min-h-7 items-center gap-3 text-control text-muted-foreground">
      <span>{children}</span>
      {onResend && (
        <Button size="small" onClick={() => onResend()}>
          重新发送
        </Button>
      )}
    </div>
  );
}

import { CircleAlert } from "lucide-react";
import { useEffect } from "react";
import { sayAloud } from "../lib/say-aloud";
import { Button } from "./button";
import { Spinner } from "./spinner";

interface StatusNoticeProps {
  isLoading?: boolean;
  message: string;
  onRetry?(): void;
  retryLabel?: string;
}

/** Who listens is told of a wait that they notice. Any other would only talk over what they have come for. */
const LONG_MS = 2_000;

/** Says that something is being loaded, or why it could not be. */
export function StatusNotice({ isLoading = false, message, onRetry, retryLabel = "重试" }: StatusNoticeProps) {
  useEffect(() => {
    if (!isLoading) return;
    const wait = setTimeout(() => sayAloud(message), LONG_MS);
    return () => clearTimeout(wait);
  }, [isLoading, message]);
  return (
    <div
      role={isLoading ? undefined : "alert"}
      aria-busy={isLoading}
      className="flex items-center gap-2 px-4 py-3 text-control text-muted-foreground"
    >
      <span className={`flex shrink-0 *:size-4 ${isLoading ? "" : "text-danger"}`}>
        {isLoading ? <Spinner /> : <CircleAlert aria-hidden />}
      </span>
      <span className={`min-w-0 wrap-anywhere ${isLoading ? "" : "text-foreground select-text"}`}>{message}</span>
      {onRetry && (
        <Button size="small" disabled={isLoading} onClick={() => onRetry()}>
          {retryLabel}
        </Button>
      )}
    </div>
  );
}

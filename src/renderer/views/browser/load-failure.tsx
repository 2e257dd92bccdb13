/*
 * Lays a failed page's reason over the page area, with a retry and, where the caller passes a
 * handler, a way out to the system browser. It keeps no state of its own.
 */
import { ExternalLink, RotateCw, Unplug } from "lucide-react";
import { Button } from "../../ui/button";
import { EmptyState } from "../../ui/empty-state";

interface LoadFailureProps {
  /** In the host's words. */
  reason: string;
  /**
   * Reaches the retry button only; the way out stays usable during a retry.
   */
  isBusy: boolean;
  onRetry(): void;
  /** Missing where we have refused the address ourselves. */
  onOpenOutside: (() => void) | undefined;
}

export function LoadFailure({ reason, isBusy, onRetry, onOpenOutside }: LoadFailureProps) {
  // Absolute, so an ancestor has to be positioned for it to cover just the page.
  return (
    <div role="alert" className="absolute inset-0 grid place-items-center overflow-y-auto bg-card">
      <EmptyState
        icon={<Unplug />}
        title="页面加载失败"
        description={<span className="wrap-anywhere select-text">{reason}</span>}
        action={
          <div className="flex flex-wrap justify-center gap-2">
            <Button icon={<RotateCw />} isBusy={isBusy} onClick={onRetry}>
              重试
            </Button>
            {onOpenOutside && (
              <Button kind="quiet" icon={<ExternalLink />} onClick={onOpenOutside}>
                在系统浏览器中打开
              </Button>
            )}
          </div>
        }
      />
    </div>
  );
}

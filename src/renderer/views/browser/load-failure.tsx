import { RotateCw, Unplug } from "lucide-react";
import { Button } from "../../ui/button";
import { EmptyState } from "../../ui/empty-state";

interface LoadFailureProps {
  /** In the host's words. */
  reason: string;
  isBusy: boolean;
  onRetry(): void;
}

export function LoadFailure({ reason, isBusy, onRetry }: LoadFailureProps) {
  return (
    <div role="alert" className="absolute inset-0 grid place-items-center overflow-y-auto bg-card">
      <EmptyState
        icon={<Unplug />}
        title="页面加载失败"
        description={<span className="wrap-anywhere select-text">{reason}</span>}
        action={
          <Button icon={<RotateCw />} isBusy={isBusy} onClick={onRetry}>
            重试
          </Button>
        }
      />
    </div>
  );
}

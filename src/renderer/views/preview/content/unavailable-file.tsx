import { FileQuestion, FileX, Lock } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "../../../ui/button";
import { EmptyState } from "../../../ui/empty-state";
import { DefaultAppOpenButton } from "../frame/default-app-open-button";
import type { PreviewViewProps } from "../preview-view";

type NamedFile = Pick<PreviewViewProps, "filePath" | "access">;

const Centred = ({ children }: { children: ReactNode }) => (
  <div className="grid h-full place-items-center overflow-auto">{children}</div>
);

interface UnshownFileProps extends NamedFile {
  title: string;
  reason?: string;
  /** Only where another attempt can end otherwise. */
  onRetry?(): void;
}

/** It is there, but cannot be shown here; another application may. */
export function UnshownFile({ filePath, access, title, reason, onRetry }: UnshownFileProps) {
  return (
    <Centred>
      <EmptyState
        icon={<FileQuestion />}
        title={title}
        description={reason}
        action={
          <span className="flex justify-center gap-2">
            {onRetry && (
              <Button size="small" onClick={onRetry}>
                重试
              </Button>
            )}
            <DefaultAppOpenButton filePath={filePath} access={access} />
          </span>
        }
      />
    </Centred>
  );
}

export function MissingFile({ filePath, onRetry }: { filePath: string; onRetry(): void }) {
  return (
    <Centred>
      <EmptyState
        icon={<FileX />}
        title="找不到这个文件"
        description={<span className="wrap-anywhere select-text">{filePath} 可能已被移动、改名或删除。</span>}
        action={<Button onClick={onRetry}>重新查找</Button>}
      />
    </Centred>
  );
}

export function DeniedFile() {
  return (
    <Centred>
      <EmptyState
        icon={<Lock />}
        title="不能预览这个位置"
        description="系统文件，以及保存密钥和登录信息的文件，不在这里显示。"
      />
    </Centred>
  );
}

export function MovedNotice({ path }: { path: string }) {
  return (
    <p role="status" className="shrink-0 border-b border-border bg-warning-soft px-4 py-1.5 text-caption wrap-anywhere">
      原来的位置没有这个文件，显示的是同名的 <span className="select-text">{path}</span>
    </p>
  );
}

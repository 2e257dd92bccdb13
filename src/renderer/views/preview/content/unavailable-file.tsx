/*
 * Stands in for a preview, or sits above it, when a file cannot be shown or is not where it was.
 * The larger notices fill the pane with an empty state, the smaller ones are strips over content
 * that stays visible. Those for a file that has gone share one button, which writes the unsaved
 * draft back to the original path, drops the draft and then looks for the file again. Drafts are
 * found by path and session, and without one the button does not appear.
 */
import { FileQuestion, FileX, Lock } from "lucide-react";
import type { ReactNode } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { Button } from "../../../ui/button";
import { EmptyState } from "../../../ui/empty-state";
import { DefaultAppOpenButton } from "../frame/default-app-open-button";
import type { PreviewViewProps } from "../preview-view";
import { useDraft } from "../text/use-draft";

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

/** The file is there, but cannot be shown here; another application may. */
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

interface GoneFileProps extends NamedFile {
  /** Looks again where it was. */
  onRetry(): void;
}

/** Without their file the person could not get at their changes any more. */
function SaveDraft({ filePath, access, onRetry }: GoneFileProps) {
  const { draft, keep } = useDraft({ filePath, sessionId: access.sessionId });
  const saving = useAction("保存失败", async () => {
    // A refused write comes back as a falsy result and not as an error. Throwing turns it into a
    // failure, so the draft is not dropped below.
    if (!(await desktopAPI.writeTextFile(filePath, draft!.text, access, ""))) throw new Error("不允许写入这个文件");
    // Only after the write has succeeded, because until then the draft may be the only copy of the
    // changes.
    keep(undefined);
    onRetry();
  });
  return (
    draft && (
      <Button kind="primary" isBusy={saving.isBusy} onClick={saving.run}>
        把未保存的修改存回原处
      </Button>
    )
  );
}

export function MissingFile(props: GoneFileProps) {
  return (
    <Centred>
      <EmptyState
        icon={<FileX />}
        title="找不到这个文件"
        description={<span className="wrap-anywhere select-text">{props.filePath} 可能已被移动、改名或删除。</span>}
        action={
          <>
            <Button onClick={props.onRetry}>重新查找</Button>
            <SaveDraft {...props} />
          </>
        }
      />
    </Centred>
  );
}

/**
 * Offers neither a retry nor another application, unlike the notices above.
 */
export const DeniedFile = () => (
  <Centred>
    <EmptyState
      icon={<Lock />}
      title="不能预览这个位置"
      description="系统文件，以及保存密钥和登录信息的文件，不在这里显示。"
    />
  </Centred>
);

/** A session may have moved away from what the person was changing on its behalf. */
export function OutsideNotice({ filePath, access }: NamedFile) {
  // Reads the draft without offering to save it; with no draft there is no notice at all.
  const { draft } = useDraft({ filePath, sessionId: access.sessionId });
  return (
    draft && (
      <p role="status" className={NOTICE}>
        这个文件不在会话的工作区里，只能查看。你没保存的修改还留着，在它所在项目的会话里打开就能接着改。
      </p>
    )
  );
}

/**
 * `OutsideNotice` above may use this because it reads the constant when it renders, after the
 * module has been evaluated.
 */
const NOTICE =
  "flex shrink-0 flex-wrap items-center gap-2 border-b border-border bg-warning-soft px-4 py-1.5 text-caption";

/** Above the text that somebody is changing while its file goes. */
export function HeldNotice(file: GoneFileProps) {
  return (
    <div className={NOTICE}>
      <p role="status">这个文件刚被移动、改名或删除。你正在写的内容还在这里。</p>
      <SaveDraft {...file} />
    </div>
  );
}

/**
 * `path` is the namesake on display, while `filePath` in `file` remains the original place. A
 * saved draft therefore goes back to where it belongs and does not overwrite the namesake.
 */
export function MovedNotice({ path, ...file }: GoneFileProps & { path: string }) {
  return (
    <div className={NOTICE}>
      <p role="status" className="wrap-anywhere">
        原来的位置没有这个文件，显示的是同名的 <span className="select-text">{path}</span>
      </p>
      <SaveDraft {...file} />
    </div>
  );
}

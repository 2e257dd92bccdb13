/*
 * Fetches both versions of a changed file and decides how its change can be seen. The answer is
 * kept in the preview cache, so a tab that is shown again has something to draw while the host is
 * asked anew. The answer then passes a series of checks whose order matters: deleted, without a
 * line comparison, unchanged, too long. Only what is left reaches the line by line comparison.
 */
import type { FileAccess } from "@riziro/shared/messages";
import { getPreviewCapability } from "@riziro/shared/preview";
import { useCallback, useEffect, useRef, type ReactNode } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";
import type { FilePreviewState } from "../../../state";
import { EmptyState } from "../../../ui/empty-state";
import { OpeningNotice } from "../../../ui/opening-notice";
import { StatusNotice } from "../../../ui/status-notice";
import { cacheKeyOf, keepContent, keptContent } from "../content/preview-cache";
import { UnshownFile } from "../content/unavailable-file";
import { getParentDirectory, getPreviewFilePath } from "../frame/preview-paths";
import { previewViews } from "../preview-views";
import { ComparedTexts } from "./compared-texts";
import { countLines, DIFF_MAX_LINES } from "./diff-limit";

const omissions = {
  binary: "这是二进制文件，没有可以逐行比较的内容。",
  "too-large": "文件太大，没有读取。",
  encoding: "文字没有变，只是换了编码。",
  "line-ends": "文字没有变，只是换行符不同。",
};

interface DiffViewProps {
  state: FilePreviewState;
  access: FileAccess;
  /** Another one whenever the files of the session may have changed. */
  version: number;
  /** The file as it is now: of a picture or a document that is all that can be seen of its change. */
  content: ReactNode;
}

/** What has changed in a file since the last commit, or since its branch left another one. */
export function DiffView({ state, access, version, content }: DiffViewProps) {
  const { filePath, dirPath, gitRoot, baseRef } = state;
  const { sessionId } = access;
  const fullPath = getPreviewFilePath(state);
  // The repository root and the base are part of the question, so the same file compared with
  // another base has its own entry.
  const key = cacheKeyOf(`改动 ${gitRoot ?? ""} ${baseRef ?? ""}`, { filePath: fullPath, access });
  const load = useCallback(async () => {
    const found = await desktopAPI.getDiffContents({
      dirPath: dirPath ?? getParentDirectory(fullPath, "/"),
      filePath,
      ...(gitRoot && { gitRoot }),
      ...(sessionId && { sessionId }),
      ...(baseRef && { baseRef }),
    });
    // The revision plays no part here: a kept answer only bridges the wait, and `load` never
    // returns it in place of a new one.
    keepContent(key, { revision: "", value: found });
    return found;
  }, [key, fullPath, filePath, dirPath, gitRoot, sessionId, baseRef]);
  const { value, failure, isLoading, reload } = useHostData("改动", load);
  // The version that was last dealt with. It starts at the current one, so mounting does not
  // reload on top of the first load, and neither does an effect run caused by a new `reload`
  // alone.
  const shown = useRef(version);
  useEffect(() => {
    if (shown.current !== version) reload();
    shown.current = version;
  }, [version, reload]);

  // The kept answer counts only while loading. After a failure without a value the notice with its
  // retry appears instead of old content.
  const contents = value ?? (isLoading ? (keptContent(key)?.value as typeof value) : null);
  if (!contents) {
    if (isLoading) return <OpeningNotice />;
    return <StatusNotice message={failure ?? "读不到这个文件的改动"} onRetry={reload} />;
  }
  const { oldContent, newContent, omitted, isGone } = contents;
  // Comes before the check for binaries, since a deleted file has no present state for `content`
  // to show. A deleted text that was not omitted goes on to the comparison.
  if (omitted && isGone) return <EmptyState title="文件已删除" description="它原来的内容无法在这里显示。" />;
  // A binary without a view of its own falls through to the notice below, which offers another
  // application.
  if (omitted === "binary" && previewViews[getPreviewCapability(fullPath).human]) {
    return (
      <div className="flex h-full flex-col">
        <p className="border-b border-border px-3 py-1.5 text-caption text-muted-foreground">
          这种文件没有可以逐行比较的内容，下面是它现在的样子。
        </p>
        <div className="min-h-0 flex-1">{content}</div>
      </div>
    );
  }
  if (omitted)
    return <UnshownFile title="无法显示改动" reason={omissions[omitted]} filePath={fullPath} access={access} />;
  if (oldContent === newContent) return <EmptyState title="没有改动" description="文件内容与比较的版本相同。" />;
  const counts = [countLines(oldContent), countLines(newContent)] as const;
  // The longer side decides: 10 old lines and 5001 new ones are too many, 5000 on both sides still
  // pass.
  if (Math.max(...counts) > DIFF_MAX_LINES) return <TooLarge oldCount={counts[0]} newCount={counts[1]} />;
  return <ComparedTexts name={filePath} oldContent={oldContent} newContent={newContent} />;
}

function TooLarge({ oldCount, newCount }: { oldCount: number; newCount: number }) {
  return (
    <EmptyState
      title="文件过大，无法显示差异对比"
      description={
        <>
          旧文件 {oldCount.toLocaleString()} 行，新文件 {newCount.toLocaleString()} 行
          <br />
          请使用命令行 <code className="font-mono">git diff</code> 查看
        </>
      }
    />
  );
}

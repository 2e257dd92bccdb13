/*
 * Reads the file's present text through `readTheirs` and shows it against the person's unsaved
 * text in a dialog. Failure, loading and too great a length each put a notice in place of the
 * diff. The dialog provides its own places for the diff's tools and search, so that these do not
 * land in the view behind it.
 */
import { useCallback, useState } from "react";
import { useHostData } from "../../lib/use-host-data";
import { Dialog } from "../../ui/dialog";
import { StatusNotice } from "../../ui/status-notice";
import { ComparedTexts } from "../preview/diff/compared-texts";
import { countLines, DIFF_MAX_LINES } from "../preview/diff/diff-limit";
import { PreviewFinderPlace, PreviewToolsPlace } from "../preview/preview-view";

export interface TwoTexts {
  /** Tells the language of the text. */
  name: string;
  /** As the person has it. */
  mine: string;
  /** As it lies on disk. */
  readTheirs(): Promise<string>;
}

/** What the file holds now, and what the person would put in its place. */
export function TextComparison({ name, mine, readTheirs, onClose }: TwoTexts & { onClose(): void }) {
  // Keeps the function of the first render, as a caller may pass a new one each time, which would
  // change the callback given to `useHostData` below. The extra arrow is needed because `useState`
  // would call a bare function as its initializer.
  const [read] = useState(() => readTheirs);
  const {
    value: theirs,
    failure,
    reload,
  } = useHostData(
    "文件内容",
    useCallback(() => read(), [read]),
  );
  // The longer text decides: a short file on disk is still not compared when the person's own text
  // is above the limit. While `theirs` is null nothing counts as too long.
  const isTooLong = theirs !== null && Math.max(countLines(theirs), countLines(mine)) > DIFF_MAX_LINES;
  // State and not a ref, because the element exists only after the first render and the provider
  // has to pass it on in another one.
  const [toolsPlace, setToolsPlace] = useState<HTMLElement | null>(null);
  return (
    <Dialog isOpen size="room" title="比较两份内容" onClose={onClose}>
      {/* The file behind this has a header and a search of its own. */}
      <PreviewToolsPlace value={toolsPlace}>
        <PreviewFinderPlace value={ignoreFinder}>
          <div className="-mx-5 -my-4 flex h-[calc(100%+(--spacing(8)))] flex-col">
            <div className="flex flex-wrap items-center justify-between gap-2 border-b border-border px-5 pb-3">
              <p className="text-muted-foreground">
                <span className="text-danger">红色</span>是文件里现在的内容，
                <span className="text-success">绿色</span>是你还没保存的内容。
              </p>
              <div ref={setToolsPlace} />
            </div>
            <div className="min-h-0 flex-1 bg-card">
              {failure !== null ? (
                <StatusNotice message={failure} onRetry={reload} />
              ) : theirs === null ? (
                <StatusNotice isLoading message="正在读取…" />
              ) : isTooLong ? (
                <StatusNotice message="文件太长，不能在这里比较" />
              ) : (
                <ComparedTexts name={name} oldContent={theirs} newContent={mine} />
              )}
            </div>
          </div>
        </PreviewFinderPlace>
      </PreviewToolsPlace>
    </Dialog>
  );
}

/**
 * A constant outside the component, so the context value stays the same between renders.
 */
const ignoreFinder = () => {};

/*
 * Draws two versions of a text as one comparison that can be searched. useComparison compares them
 * in a worker, and its result becomes the single item of CodeView, whose rows a worker of the
 * library colours. Finder and view meet in the component: the finder sets `search`, which reaches
 * the view through its options, and the view reports back through `changed`. Importing this module
 * also acts on the library itself, through its messages and through keep-rows.
 */
import { i18n } from "@pierre/diffs";
import { CodeView, WorkerPoolContextProvider, type CodeViewItem, type CodeViewReactOptions } from "@pierre/diffs/react";
import DiffWorker from "@pierre/diffs/worker/worker.js?worker";
import type { FindOptions } from "@riziro/shared/text-search";
import { useEffect, useMemo, useState } from "react";
import { flushSync } from "react-dom";
import { useIsDark } from "../../../timeline/code/page-theme";
import { StatusNotice } from "../../../ui/status-notice";
import { usePreviewFinder } from "../preview-view";
import { createDiffFinder } from "./diff-finder";
import "./keep-rows";
import "./text-diff.css";
import { useComparison } from "./use-comparison";

export type DiffLayout = "split" | "unified";

const theme = { dark: "one-dark-pro", light: "one-light" } as const;
/**
 * Stands outside the component, so that each render hands over the same object.
 */
const pool = { workerFactory: () => new DiffWorker(), poolSize: 1 };
/**
 * Goes to the pool and to the view alike, so that both work with the same themes.
 */
const highlighting = { theme, lineDiffType: "none" } as const;

// Runs on import, before anything is drawn. Five folded lines read "5 行未改动"; Chinese needs no
// plural form but `other`.
i18n.set({
  locale: "zh-CN",
  messages: {
    unmodifiedLines: "{count, plural, other {# 行未改动}}",
    expandAll: "全部展开",
    expandLine: "显示整行",
    noNewlineAtEndOfFile: "文件末尾没有换行",
  },
});

interface TextDiffProps {
  /** Tells the language of the code. */
  name: string;
  oldContent: string;
  newContent: string;
  layout: DiffLayout;
}

/** Two versions of a text. Unchanged lines between the changes are folded, and open with a click. */
export function TextDiff({ name, oldContent, newContent, layout }: TextDiffProps) {
  const themeType = useIsDark() ? "dark" : "light";
  const { result, failure } = useComparison(name, oldContent, newContent);
  const [search, setSearch] = useState<FindOptions>();
  // Made once, so `changed` never renews the options. flushSync has the new search rendered before
  // the finder's callback returns; a plain setState could still be waiting then.
  const [{ finder, attach, changed, setCompared }] = useState(() =>
    createDiffFinder((wanted) => flushSync(() => setSearch(wanted))),
  );
  usePreviewFinder(finder);
  useEffect(() => setCompared(result?.fileDiff), [setCompared, result]);
  const options = useMemo(
    (): CodeViewReactOptions<undefined, undefined> => ({
      ...highlighting,
      themeType,
      diffStyle: layout,
      disableFileHeader: true,
      diffIndicators: "bars",
      hunkSeparators: "line-info",
      overflow: "scroll",
      unsafeCSS: ownLook,
      layout: { paddingTop: 0, paddingBottom: 0, gap: 0 },
      searchOptions: { disableShortcuts: true, ...(search && { defaults: search }) },
      onSearchStateChange: changed,
    }),
    [themeType, layout, search, changed],
  );
  // The spread brings `fileDiff` and `version` into the item. The memo keeps the array the same
  // until there is another name or result.
  const items = useMemo(
    (): CodeViewItem<undefined>[] => (result ? [{ id: name, type: "diff", ...result }] : []),
    [name, result],
  );
  // A failure shows only while there is no result; an earlier comparison keeps its place.
  if (!result) {
    return failure ? <StatusNotice message={failure} /> : <StatusNotice isLoading message="正在比较…" />;
  }
  return (
    <WorkerPoolContextProvider poolOptions={pool} highlighterOptions={highlighting}>
      <CodeView
        ref={attach}
        items={items}
        options={options}
        className="preview-diff relative h-full overflow-auto select-text"
      />
    </WorkerPoolContextProvider>
  );
}

/** Style sheets of the page do not reach into the comparison; its custom properties do. */
const ownLook = `
  :host { --diffs-bg: hsl(var(--card)); }
  /* Colours alone say nothing to who listens. */
  [data-line][data-line-type="change-addition"]::before { content: "" / "新增："; }
  [data-line][data-line-type="change-deletion"]::before { content: "" / "删除："; }
  [data-diff-type="split"] [data-code] + [data-code] { border-left: 3px solid hsl(var(--border)); }
`;

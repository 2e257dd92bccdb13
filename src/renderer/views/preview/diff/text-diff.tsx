import { i18n } from "@pierre/diffs";
import { MultiFileDiff, WorkerPoolContextProvider, type FileDiffOptions } from "@pierre/diffs/react";
import DiffWorker from "@pierre/diffs/worker/worker.js?worker";
import { useMemo } from "react";
import { useIsDark } from "../../../timeline/code/page-theme";
import "./text-diff.css";

export type DiffLayout = "split" | "unified";

const theme = { dark: "one-dark-pro", light: "one-light" } as const;
const pool = { workerFactory: () => new DiffWorker(), poolSize: 1 };
const highlighting = { theme, lineDiffType: "none" } as const;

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
  const options = useMemo(
    (): FileDiffOptions<undefined, undefined> => ({
      ...highlighting,
      themeType,
      diffStyle: layout,
      disableFileHeader: true,
      diffIndicators: "bars",
      hunkSeparators: "line-info",
      overflow: "scroll",
      unsafeCSS: ownLook,
    }),
    [themeType, layout],
  );
  const oldFile = useMemo(() => ({ name, contents: oldContent }), [name, oldContent]);
  const newFile = useMemo(() => ({ name, contents: newContent }), [name, newContent]);
  return (
    <WorkerPoolContextProvider poolOptions={pool} highlighterOptions={highlighting}>
      <div className="preview-diff h-full overflow-auto select-text">
        <MultiFileDiff oldFile={oldFile} newFile={newFile} options={options} />
      </div>
    </WorkerPoolContextProvider>
  );
}

/** Style sheets of the page do not reach into the comparison; its custom properties do. */
const ownLook = `
  :host { --diffs-bg: hsl(var(--card)); }
  [data-diff-type="split"] [data-code] + [data-code] { border-left: 3px solid hsl(var(--border)); }
`;

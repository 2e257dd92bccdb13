import { useMemo } from "react";
import { Button } from "../../../ui/button";
import { FilePathChip } from "../../files/file-path-chip";
import { useOpened } from "../../message/use-opened";
import { collectChangedPaths } from "../model/changed-files";
import type { TurnItem } from "../model/timeline-items";
import type { TurnStep } from "../model/turn-steps";

const shownAtFirst = 12;

/** The files that a finished turn has changed. */
export function FileChangesSummary({ turn, steps }: { turn: TurnItem; steps: readonly TurnStep[] }) {
  const paths = useMemo(() => collectChangedPaths(steps, turn.turnMessages), [steps, turn]);
  const { isOpen, toggle } = useOpened(`${turn.key}:files`);
  if (paths.length === 0) return null;
  return (
    <div
      role="group"
      aria-label="本轮改动的文件"
      className="my-1.5 flex flex-wrap items-center gap-1.5 border-t border-dashed border-border pt-2.5 text-muted-foreground"
    >
      {(isOpen ? paths : paths.slice(0, shownAtFirst)).map((path) => (
        <FilePathChip key={path} path={path} />
      ))}
      {paths.length > shownAtFirst && (
        <Button size="small" kind="quiet" aria-expanded={isOpen} onClick={({ currentTarget }) => toggle(currentTarget)}>
          {isOpen ? "收起" : `全部 ${paths.length} 个文件`}
        </Button>
      )}
    </div>
  );
}

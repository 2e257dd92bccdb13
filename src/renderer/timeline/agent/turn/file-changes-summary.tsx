/*
 * Lists the files a turn has changed as chips and marks those no longer on disk. The paths are
 * collected from the turn's steps and messages, and the host is then asked which of them still
 * exist. The answer is renewed when files change, but not while the agent is at work.
 */
import { atom, useAtomValue } from "jotai";
import { use, useCallback, useEffect, useMemo } from "react";
import { PictureSessionContext } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";
import { splitDisplayPath } from "../../../lib/display-path";
import { namesApart } from "../../../lib/paths";
import { useHostData } from "../../../lib/use-host-data";
import { agentStateOf } from "../../../state/agents";
import { useFilesVersion } from "../../../state/files-version";
import { Button } from "../../../ui/button";
import { FilePathChip } from "../../files/file-path-chip";
import { useOpened } from "../../message/use-opened";
import { collectChangedPaths, countUnlisted } from "../model/changed-files";
import type { TurnItem } from "../model/timeline-items";
import type { TurnStep } from "../model/turn-steps";

const shownAtFirst = 12;
/**
 * Hooks can't be skipped, so without a session this constant atom is read in place of the busy
 * state.
 */
const never = atom(false);

/** Deleting is a change too, and a rewind brings back. Commands do that, and their changes come with full paths. */
function useGonePaths(paths: readonly string[]): readonly string[] {
  // Paths without a root aren't asked about and so never count as gone. Joining them into one
  // string gives load a dependency that compares by content: a new array with the same paths
  // triggers no new request.
  const asked = paths.filter((path) => splitDisplayPath(path).root !== "").join("\0");
  const load = useCallback(async () => {
    // Splitting an empty string would give one empty path, so the request is left out here.
    if (!asked) return [];
    const { files, directories } = await desktopAPI.checkPathsType(asked.split("\0"));
    const present = new Set([...files, ...directories]);
    return asked.split("\0").filter((path) => !present.has(path));
  }, [asked]);
  const { value, reload } = useHostData("本轮改动的文件", load);
  const version = useFilesVersion();
  // An agent at work changes files all the time, and each turn of a long session would ask after its own.
  const sessionId = use(PictureSessionContext);
  const isBusy = useAtomValue(sessionId ? agentStateOf(sessionId).isBusy : never);
  // Version 0 needs no reload, as the first load has just run. Changes during a run are held back
  // until isBusy turns false, which runs the effect again and asks once.
  useEffect(() => void (version > 0 && !isBusy && reload()), [version, isBusy, reload]);
  // Until the host has answered, no file is called gone.
  return value ?? [];
}

/** The files that a finished turn has changed. */
export function FileChangesSummary({ turn, steps }: { turn: TurnItem; steps: readonly TurnStep[] }) {
  const paths = useMemo(() => collectChangedPaths(steps, turn.turnMessages), [steps, turn]);
  const more = useMemo(() => countUnlisted(turn.turnMessages), [turn]);
  const names = useMemo(() => namesApart(paths), [paths]);
  const gone = useGonePaths(paths);
  const { isOpen, toggle } = useOpened(`${turn.key}:files`);
  // The return has to come after the hooks, which must run in the same order on each render.
  if (paths.length === 0) return null;
  // With 15 paths and 3 unlisted, 12 chips and "全部 18 个文件" are shown; opened, there are 15 chips
  // and a note on the other 3.
  return (
    <div
      role="group"
      aria-label="本轮改动的文件"
      className="my-1.5 flex flex-wrap items-center gap-1.5 border-t border-dashed border-border pt-2.5 text-muted-foreground"
    >
      {(isOpen ? paths : paths.slice(0, shownAtFirst)).map((path) => (
        <FilePathChip
          key={path}
          path={path}
          name={names.get(path)}
          isGone={gone.includes(path)}
          changedAt={turn.assistantMessages[0]?._createdAt}
          isEdited
        />
      ))}
      {isOpen && more > 0 && <span className="text-caption">另有 {more} 个没有列出</span>}
      {gone.length > 0 && <span className="text-caption">其中 {gone.length} 个已不在原处</span>}
      {paths.length > shownAtFirst && (
        <Button size="small" kind="quiet" aria-expanded={isOpen} onClick={({ currentTarget }) => toggle(currentTarget)}>
          {isOpen ? "收起" : `全部 ${paths.length + more} 个文件`}
        </Button>
      )}
    </div>
  );
}

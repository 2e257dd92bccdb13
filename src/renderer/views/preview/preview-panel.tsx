/*
 * Shows a file or folder of a session, or the changes to it. PreviewPanel derives path, access and
 * a version from the state and renders either the content or the diff, which receives that same
 * content as a prop. FileContent asks the host what lies at the path, picks what to render by the
 * kind it is told, and asks again when the version changes. If a file with a draft goes missing or
 * moves, its last good description stays in use, so that editing can go on.
 */
import { getPreviewCapability } from "@riziro/shared/preview";
import { useAtomValue, useSetAtom } from "jotai";
import { lazy, Suspense, useCallback, useEffect, useMemo, useRef, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useHostData } from "../../lib/use-host-data";
import { previewedFoldersAtom, sessionFileRefreshCountersAtom, type FilePreviewState } from "../../state";
import { useFilesVersion } from "../../state/files-version";
import { OpeningNotice } from "../../ui/opening-notice";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { StatusNotice } from "../../ui/status-notice";
import { cacheKeyOf, keepContent, keptContent } from "./content/preview-cache";
import {
  DeniedFile,
  HeldNotice,
  MissingFile,
  MovedNotice,
  OutsideNotice,
  UnshownFile,
} from "./content/unavailable-file";
import { DirectoryBrowser } from "./directory/directory-browser";
import { Findable } from "./find/findable";
import { FileMenuArea } from "./frame/file-menu-area";
import { getPreviewFilePath } from "./frame/preview-paths";
import { usePreviewAccess } from "./frame/use-preview-access";
import { PreviewTools, type PreviewViewProps } from "./preview-view";
import { previewViews } from "./preview-views";
import { useDraft } from "./text/use-draft";

/**
 * Fetched when a diff is first rendered; the Suspense boundary below shows the opening notice
 * meanwhile.
 */
const DiffView = lazy(async () => ({ default: (await import("./diff/diff-view")).DiffView }));

interface PreviewPanelProps {
  sessionId: string;
  /** Must stay the same object until something of it changes. */
  state: FilePreviewState;
  /** The search key means this panel, wherever the focus is. */
  isActive: boolean;
  /** A long document may show its table of contents. */
  hasContents: boolean;
  /** The person wants to see the file instead of its changes, or the other way round. */
  onModeChange(previewOnly: boolean): void;
}

/** A file in the form that suits its kind, or what has changed in it. It follows what happens to the file. */
export function PreviewPanel({ sessionId, state, isActive, hasContents, onModeChange }: PreviewPanelProps) {
  const access = usePreviewAccess(sessionId, state);
  const refreshes = useAtomValue(sessionFileRefreshCountersAtom).get(sessionId) ?? 0;
  // Two counts in one number, which is enough because FileContent only looks whether it differs
  // from the one before.
  const version = useFilesVersion() + refreshes;
  const filePath = getPreviewFilePath(state);
  const { previewOnly, gitRoot, previewRequestId: requestId, previewRevision: revision } = state;
  // Stays the same object while both parts are the same, so a render for another reason does not
  // look like a new request. Without either part there is none.
  const requested = useMemo(() => (requestId && revision ? { requestId, revision } : undefined), [requestId, revision]);
  const line = useMemo(() => (state.line ? { number: state.line } : undefined), [state]);
  // Who came from the changes to the file can go back.
  const [hasChanges] = useState(gitRoot !== undefined || !previewOnly);
  const content = (
    <FileContent
      filePath={filePath}
      access={access}
      isReadOnly={state.readOnly}
      line={line}
      version={version}
      requested={requested}
      hasContents={hasContents}
    />
  );
  return (
    <>
      {hasChanges && (
        <PreviewTools>
          <SegmentedChoice
            aria-label="显示内容"
            value={previewOnly ? "file" : "changes"}
            onChange={(value) => onModeChange(value === "file")}
            options={[
              { value: "changes", label: "改动" },
              { value: "file", label: "文件" },
            ]}
          />
        </PreviewTools>
      )}
      <FileMenuArea filePath={filePath} access={access} sessionId={sessionId} state={state}>
        <Findable isActive={isActive}>
          <Suspense fallback={<OpeningNotice />}>
            {previewOnly ? content : <DiffView state={state} access={access} version={version} content={content} />}
          </Suspense>
        </Findable>
      </FileMenuArea>
    </>
  );
}

/**
 * Revision and size are left out because they come from the host's description and not from the
 * panel.
 */
type FileContentProps = Omit<PreviewViewProps, "revision" | "size"> & { version: number };

function FileContent({ version, ...props }: FileContentProps) {
  const { filePath, access } = props;
  const key = cacheKeyOf("路径", { filePath, access });
  const setFolders = useSetAtom(previewedFoldersAtom);
  const load = useCallback(async () => {
    const found = await desktopAPI.describePath(filePath, access);
    // Kept under path and access, to be shown while a later load for the same key is still
    // running.
    keepContent(key, { revision: "", value: found });
    const isFolder = found.kind === "directory";
    setFolders((folders) => {
      // Handing back the same set means no change for jotai. A new one is made only when the path
      // has to go in or out, as when a file now lies where a folder was.
      if (folders.has(filePath) === isFolder) return folders;
      return new Set(isFolder ? [...folders, filePath] : [...folders].filter((path) => path !== filePath));
    });
    return found;
  }, [key, filePath, access, setFolders]);
  const { value, failure, isLoading, reload } = useHostData("文件预览", load);
  // Starts at the version of the first render, so the effect asks for no reload on mount. A later
  // step, say from 4 to 5, does. When only reload has changed, the versions are equal and nothing
  // happens.
  const shown = useRef(version);
  useEffect(() => {
    if (shown.current !== version) reload();
    shown.current = version;
  }, [version, reload]);

  const { draft } = useDraft({ filePath, sessionId: access.sessionId });
  // The kept description stands in only while loading. If loading ends without a value, this is
  // null and nothing old is shown.
  const latest = value ?? (isLoading ? (keptContent(key)?.value as typeof value) : null);
  const [lastThere, setLastThere] = useState<typeof latest>(null);
  // Remembers the last description of a file that was in its place. React allows setting a
  // component's own state during render, but only the comparison with lastThere keeps this from
  // repeating forever.
  if (latest?.kind === "file" && !latest.isMoved && latest !== lastThere) setLastThere(latest);
  const hasGone = latest?.kind === "missing" || (latest?.kind === "file" && latest.isMoved === true);
  // Whoever is changing it goes on, with the same text under their hands.
  const isHeld = hasGone && draft !== undefined && lastThere !== null;
  // If a.md becomes b.md while it has a draft, this still describes a.md, so the view keeps its
  // path and revision and the text being edited.
  const found = isHeld ? lastThere : latest;

  if (failure) return <StatusNotice message={failure} onRetry={reload} />;
  switch (found?.kind) {
    case undefined:
      // No kind means that nothing has been described yet or that loading brought nothing; only
      // the first gets a notice.
      return isLoading ? <OpeningNotice /> : null;
    case "missing":
      return <MissingFile filePath={filePath} access={access} onRetry={reload} />;
    case "denied":
      return <DeniedFile />;
    case "directory":
      return <DirectoryBrowser directory={found.path} access={access} />;
    case "file": {
      // The path that was found decides the view, even where it differs from the one asked for.
      // The view receives it too: filePath stands after the spread of props and so replaces
      // theirs.
      const { human, reason } = getPreviewCapability(found.path);
      const View = previewViews[human];
      const { revision, size, isMoved, isOutside, path } = found;
      // The held and the moved notice never show together, since a held description was stored
      // only while isMoved was not set.
      return (
        <div className="flex h-full flex-col">
          {isHeld && <HeldNotice filePath={filePath} access={access} onRetry={reload} />}
          {isOutside && <OutsideNotice filePath={filePath} access={access} />}
          {isMoved && <MovedNotice path={path} filePath={filePath} access={access} onRetry={reload} />}
          <div className="min-h-0 flex-1">
            {View ? (
              <View {...props} filePath={path} revision={revision} size={size} />
            ) : (
              <UnshownFile title="这种文件不能预览" filePath={path} access={access} reason={reason} />
            )}
          </div>
        </div>
      );
    }
  }
}

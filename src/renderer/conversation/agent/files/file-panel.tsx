/*
 * Finds the session and its workspace, loads the folders that belong to them and shows one of
 * three views: the session's files, the workspace's files or the changes. The loaded paths, the
 * session's attachments and a version number go into a context that the views and the search bar
 * read. A new version makes that data load again. A hit picked in the search switches the view,
 * unfolds the tree down to it and opens a preview if it is a file.
 */
import type { AgentWorkspace } from "@riziro/shared/messages";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { useAtom, useAtomValue, useStore } from "jotai";
import { useCallback, useMemo } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { notePlace } from "../../../lib/hands";
import { useOpenFilePreview } from "../../../state";
import { useFilesVersion } from "../../../state/files-version";
import { agentStateOf, agentWorkspacesAtom } from "../../../state/agents";
import { SegmentedChoice } from "../../../ui/segmented-choice";
import { StatusNotice } from "../../../ui/status-notice";
import { ChangesView } from "./changes/changes-view";
import { FileSearchBar, type FileHit } from "./file-search-bar";
import { SessionFiles, WorkspaceFiles } from "./file-views";
import { fileViewAtom, panelStateOf, type FileView } from "./panel-state";
import { ancestorsOf } from "../../../lib/paths";
import { PlacesContext, useFileData, type SessionPlaces } from "./session-places";

export default function FilePanel({ sessionId }: { sessionId: string }) {
  const session = useAtomValue(agentStateOf(sessionId).record);
  const workspace = useAtomValue(agentWorkspacesAtom).find(({ id }) => id === session?.workspaceId);
  if (!session || !workspace) return <StatusNotice message="这个会话不属于任何工作区" />;
  // The key starts the panel afresh when the workspace or its root changes, so nothing loaded for
  // the former one is carried over.
  return <OpenPanel key={workspace.id + workspace.rootPath} session={session} workspace={workspace} />;
}

function OpenPanel({ session, workspace }: { session: AgentSessionRecord; workspace: AgentWorkspace }) {
  const { id: sessionId, attachedDirectories, attachedFiles } = session;
  const { id: workspaceId, slug: workspaceSlug } = workspace;
  // The end of a turn is a reason to look too: its commands may have written where nothing is watched.
  const isBusy = useAtomValue(agentStateOf(sessionId).isBusy);
  // Doubling leaves room for the busy flag, so a change of either gives a new number: 3 and idle
  // is 6, 3 and busy is 7, 4 and idle is 8. A plain sum would give 4 for both 3 and busy and 4 and
  // idle.
  const version = 2 * useFilesVersion() + Number(isBusy);
  const load = useCallback(async () => {
    const [cwd, ownFolder, sharedFolder, directories, files] = await Promise.all([
      desktopAPI.getAgentSessionPath(workspaceId, sessionId),
      desktopAPI.getAgentSessionStoragePath(workspaceId, sessionId),
      desktopAPI.getWorkspaceFilesPath(workspaceSlug),
      desktopAPI.getWorkspaceDirectories(workspaceSlug),
      desktopAPI.getWorkspaceAttachedFiles(workspaceSlug),
    ]);
    // Only the session's own two paths are checked, since without them there is neither a place to
    // work in nor one to show.
    if (!cwd || !ownFolder) throw new Error(`Agent 会话不存在: ${sessionId}`);
    return { cwd, ownFolder, sharedFolder, attachedToWorkspace: { directories, files } };
  }, [sessionId, workspaceId, workspaceSlug]);
  const { value, failure, reload } = useFileData(load, version);
  // Kept as one object for each session, because it is a dependency of places and a new one would
  // renew the context in each render.
  const access = useMemo(() => ({ sessionId }), [sessionId]);
  // Attachments come from the session record, not from the load, so attaching a folder to the
  // session shows without a new answer from the host. The result is empty until the first load has
  // a value.
  const places = useMemo((): SessionPlaces | null => {
    const attachedToSession = { directories: attachedDirectories ?? [], files: attachedFiles ?? [] };
    return value && { ...value, sessionId, workspaceSlug, access, attachedToSession, version };
  }, [value, sessionId, workspaceSlug, access, attachedDirectories, attachedFiles, version]);

  if (!places) return failure && <StatusNotice message={failure} onRetry={reload} />;
  return (
    <PlacesContext value={places}>
      <Views places={places} />
    </PlacesContext>
  );
}

function Views({ places }: { places: SessionPlaces }) {
  const store = useStore();
  const openPreview = useOpenFilePreview();
  const state = panelStateOf(places.sessionId);
  // A session that works outside its own folder works in a project, which decides the label of the
  // middle choice and the view shown at first.
  const isProject = places.cwd !== places.ownFolder;
  const [chosenView, setView] = useAtom(fileViewAtom);
  // The fallback is not stored, so until a view is chosen it follows the kind of session.
  const view = chosenView ?? (isProject ? "workspace" : "session");
  const hasNews = useAtomValue(state.hasUnseenChanges) && view !== "changes";

  /** A menu acts on all that is selected, so none of it may be out of sight. */
  function choose(next: FileView): void {
    setView(next);
    store.set(state.selected, []);
  }

  // The source of a hit doubles as the name of the view that lists it. The selection is set after
  // the view has changed and replaces what was selected before.
  function reveal({ path, source, isDirectory }: FileHit): void {
    setView(source);
    // The ancestors are added to the folders already open, as the hit's row can be seen only when
    // each folder above it is unfolded.
    store.set(state.expanded, (before) => new Set([...before, ...ancestorsOf(path)]));
    store.set(state.selected, [path]);
    store.set(state.revealed, path);
    // A folder is only shown in the tree; a file is opened too.
    if (!isDirectory) openPreview(places.sessionId, { filePath: path }, notePlace());
  }

  return (
    <>
      <div className="flex shrink-0 flex-col gap-2 p-3 pb-1">
        <div className="relative w-fit">
          <SegmentedChoice<FileView>
            aria-label="文件视图"
            value={view}
            onChange={choose}
            options={[
              { value: "session", label: "会话" },
              { value: "workspace", label: isProject ? "项目" : "工作区" },
              { value: "changes", label: "改动" },
            ]}
          />
          {hasNews && (
            <span
              role="img"
              aria-label="有新的改动"
              className="absolute top-1.5 right-1.5 size-1.5 rounded-full bg-primary"
            />
          )}
        </div>
        {view !== "changes" && <FileSearchBar onPick={reveal} />}
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto px-1.5 pt-1 pb-3">
        {view === "session" && <SessionFiles />}
        {view === "workspace" && <WorkspaceFiles />}
        {view === "changes" && <ChangesView />}
      </div>
    </>
  );
}

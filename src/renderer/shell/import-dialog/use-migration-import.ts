/*
 * Holds the whole state of an import and the calls to the host that move it on. inspect asks
 * whether a file is encrypted and either stops at lockedPath for a passphrase or goes straight to
 * parse, which unpacks the package and fills in the first choices; confirm then sends those
 * choices. Two refs guard the asynchronous steps: round marks answers that come too late, and held
 * names the unpacked folder that the host must be told to give up. A new package, a reset and an
 * unmount all go through drop.
 */
import type { BackupImportOptions, BackupImportPreview } from "@riziro/shared/messages";
import { useCallback, useEffect, useRef, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";

export type WorkspaceMapping = NonNullable<BackupImportOptions["workspaceMappings"]>[number];
type PathMappings = BackupImportOptions["pathMappings"];
export type ImportOutcome =
  { success: true; warnings: string[]; restored: string[]; hasReplaced: boolean } | { success: false; error: string };

interface State {
  isReading: boolean;
  isImporting: boolean;
  preview: BackupImportPreview | null;
  pathMappings: PathMappings;
  workspaceMappings: WorkspaceMapping[];
  /** The new workspaces that need another name, by their slugs. */
  nameTakenFor: readonly string[];
  /**
   * Reaches the host only while a workspace being merged has a clash; see hasConflicts.
   */
  conflictResolution: "overwrite" | "keep";
  outcome: ImportOutcome | null;
  /**
   * Set while an encrypted file waits for its passphrase. It outlasts a wrong attempt, so the
   * person can try again without choosing the file anew.
   */
  lockedPath: string | null;
  passphrase: string;
  passphraseError: string | null;
}

/**
 * Serves as the first state, as the state after reset and as the base for each new package.
 * Updates spread it into new objects and don't write to it.
 */
const EMPTY: State = {
  isReading: false,
  isImporting: false,
  preview: null,
  pathMappings: {},
  workspaceMappings: [],
  nameTakenFor: [],
  conflictResolution: "overwrite",
  outcome: null,
  lockedPath: null,
  passphrase: "",
  passphraseError: null,
};

/** From a chosen package to what has come of it. */
export function useMigrationImport() {
  const [state, setState] = useState(EMPTY);
  const { preview, workspaceMappings, conflictResolution } = state;
  // Builds on the latest state rather than on that of the render, because most callers run after
  // an await. The empty dependency list keeps parse and inspect stable as well.
  const change = useCallback((changes: Partial<State>) => setState((before) => ({ ...before, ...changes })), []);
  /** Grows with each package, so that a late answer about a former one says nothing. */
  const round = useRef(0);
  // The tempDir of the package that is unpacked and not yet confirmed, or null. As a ref it can be
  // read by the cleanup at unmount without a new render.
  const held = useRef<string | null>(null);

  // Clearing the ref at once makes a second call do nothing. A failed cancel is ignored, since the
  // person can do nothing about it.
  const drop = useCallback(() => {
    if (held.current) desktopAPI.migrationCancelImport(held.current).catch(() => {});
    held.current = null;
  }, []);

  const parse = useCallback(
    async (path: string, passphrase?: string) => {
      // The round is read and not raised here: inspect has raised it for a new file, and another
      // passphrase attempt still belongs to the same package.
      const own = round.current;
      change({ isReading: true, preview: null, outcome: null, passphraseError: null });
      try {
        const found = await desktopAPI.migrationParseImportFile(path, passphrase);
        // Another package or a reset came in between. This folder never got into held, so drop
        // would not find it and it has to be cancelled here.
        if (own !== round.current) {
          await desktopAPI.migrationCancelImport(found.tempDir);
          return;
        }
        held.current = found.tempDir;
        // The passphrase leaves the state as soon as it has opened the package.
        change({ ...choicesFor(found), preview: found, lockedPath: null, passphrase: "", isReading: false });
      } catch (error) {
        if (own !== round.current) return;
        const message = failureText(error, "解析文件失败");
        // With a passphrase the message goes to its field and lockedPath stays, so the prompt
        // remains open. Without one it becomes the outcome of the whole attempt.
        change({
          isReading: false,
          ...(passphrase ? { passphraseError: message } : { outcome: { success: false, error: message } }),
        });
      }
    },
    [change],
  );

  const inspect = useCallback(
    async (path: string) => {
      drop();
      // Raised before the first await, so that answers still on their way for the former package
      // are recognised as late.
      const own = ++round.current;
      setState({ ...EMPTY, isReading: true });
      try {
        const { encrypted } = await desktopAPI.migrationInspectImportFile(path);
        if (own !== round.current) return;
        if (encrypted) change({ lockedPath: path, isReading: false });
        else await parse(path);
      } catch (error) {
        if (own !== round.current) return;
        change({ isReading: false, outcome: { success: false, error: failureText(error, "解析文件失败") } });
      }
    },
    [change, drop, parse],
  );

  // What the host has unpacked for a window that goes is of no use to anybody.
  useEffect(() => drop, [drop]);

  async function chooseFile(): Promise<void> {
    const own = round.current;
    change({ isReading: true });
    try {
      const path = await desktopAPI.migrationOpenFileDialog();
      // While the file dialog was open, another file may have been taken or the wizard reset; the
      // path chosen here is then ignored.
      if (own !== round.current) return;
      if (path) return await inspect(path);
      // Cancelling the file dialog ends only the busy state; an earlier preview and its choices
      // stay.
      change({ isReading: false });
    } catch (error) {
      change({ isReading: false, outcome: { success: false, error: failureText(error, "选择文件失败") } });
    }
  }

  // True when a workspace set to merge has its current target among those it conflicts with. If
  // conflictsWith is ["w7"], merging into w7 counts, while merging into w8 or creating a new
  // workspace does not, even though a former target may still be in the mapping.
  const hasConflicts = (preview?.workspaces ?? []).some(({ workspaceSlug, conflictsWith }) =>
    workspaceMappings.some(
      ({ sourceSlug, action, targetWorkspaceId = "" }) =>
        sourceSlug === workspaceSlug && action === "merge" && conflictsWith.includes(targetWorkspaceId),
    ),
  );

  async function confirm(): Promise<void> {
    if (!preview || state.isImporting) return;
    change({ isImporting: true, outcome: null, nameTakenFor: [] });
    try {
      const {
        nameTakenFor = [],
        warnings = [],
        restored = [],
        hasReplaced = false,
      } = await desktopAPI.migrationConfirmImport({
        tempDir: preview.tempDir,
        manifest: preview.manifest,
        pathMappings: state.pathMappings,
        ...(hasConflicts && { conflictResolution }),
        ...(preview.workspaces && { workspaceMappings }),
      });
      // Nothing is finished yet: preview and held stay, so the person can change the names and
      // confirm the same unpacked package again.
      if (nameTakenFor.length > 0) return change({ isImporting: false, nameTakenFor });
      change({ preview: null, outcome: { success: true, warnings, restored, hasReplaced } });
    } catch (error) {
      change({ outcome: { success: false, error: failureText(error, "导入失败") } });
    }
    // The host has removed what it had unpacked, whatever came of it.
    held.current = null;
    change({ isImporting: false });
  }

  return {
    ...state,
    hasConflicts,
    chooseFile,
    inspect,
    confirm,
    setPassphrase: (passphrase: string) => change({ passphrase, passphraseError: null }),
    async submitPassphrase(): Promise<void> {
      if (state.lockedPath) await parse(state.lockedPath, state.passphrase);
    },
    cancelPassphrase: () => change({ lockedPath: null, passphrase: "", passphraseError: null }),
    setConflictResolution: (resolution: State["conflictResolution"]) => change({ conflictResolution: resolution }),
    // A null target means that the path is not attached.
    mapPath: (path: string, target: string | null) =>
      setState((before) => ({ ...before, pathMappings: { ...before.pathMappings, [path]: target } })),
    // Any change to a mapping clears all name complaints, as they belong to the names that were
    // sent last; the next confirm brings them up again if need be.
    mapWorkspace: (slug: string, patch: Partial<WorkspaceMapping>) =>
      setState((before) => ({
        ...before,
        nameTakenFor: [],
        workspaceMappings: before.workspaceMappings.map((one) =>
          one.sourceSlug === slug ? { ...one, ...patch } : one,
        ),
      })),
    reset(): void {
      drop();
      // Without this, an answer still on its way would fill the cleared state again.
      round.current++;
      setState(EMPTY);
    },
  };
}

/**
 * Works out the choices a package starts with. In a personal backup, an existing path "/a/docs"
 * maps to its suggested place, or to "/a/docs" itself if none is given; a missing path, or any
 * path of a shared package, starts as null.
 */
function choicesFor({ manifest, pathCheckResults, workspaces = [] }: BackupImportPreview) {
  // What somebody else had attached is nothing that the person has chosen.
  const usualMapping = ({ path, exists, suggested = path }: (typeof pathCheckResults)[number]) =>
    exists && manifest.mode === "personal" ? suggested : null;
  // A workspace that exists locally starts as a merge into its counterpart, any other as a new
  // one. The free name is filled in for both, so it is ready if the person switches to "create".
  return {
    pathMappings: Object.fromEntries(pathCheckResults.map((one) => [one.path, usualMapping(one)])) as PathMappings,
    workspaceMappings: workspaces.map(
      ({ workspaceSlug, existsLocally, localWorkspaceId, freeName }): WorkspaceMapping => ({
        sourceSlug: workspaceSlug,
        action: existsLocally ? "merge" : "create",
        ...(localWorkspaceId && { targetWorkspaceId: localWorkspaceId }),
        newWorkspaceName: freeName,
      }),
    ),
  };
}

import type { FileAccess } from "@riziro/shared/messages";
import { createContext, use, useCallback, useEffect, useState } from "react";
import { useHostData } from "../../../lib/use-host-data";

export interface AttachedPaths {
  directories: readonly string[];
  files: readonly string[];
}

/** Where a session's files lie. All of the panel reads it. */
export interface SessionPlaces {
  sessionId: string;
  workspaceSlug: string;
  access: FileAccess;
  /** The project's root, or else the session's own folder. */
  cwd: string;
  ownFolder: string;
  sharedFolder: string;
  attachedToSession: AttachedPaths;
  attachedToWorkspace: AttachedPaths;
  /** Another number whenever files may have changed. */
  version: number;
}

export const PlacesContext = createContext<SessionPlaces | null>(null);
export const usePlaces = () => use(PlacesContext)!;

export const foldersOf = (places: SessionPlaces) => [
  ...new Set([
    places.cwd,
    places.ownFolder,
    places.sharedFolder,
    ...places.attachedToSession.directories,
    ...places.attachedToWorkspace.directories,
  ]),
];

/**
 * Reads again with each version. A reading that is under way ends first: in a large repository that changes without
 * pause, none would ever be shown otherwise.
 */
export function useFileData<Value>(load: () => Promise<Value>, version: number) {
  const data = useHostData("文件面板", load);
  const [readVersion, setReadVersion] = useState(version);
  const { isLoading, reload } = data;
  const isDue = readVersion !== version && !isLoading;
  const readAgain = useCallback(() => {
    setReadVersion(version);
    reload();
  }, [version, reload]);
  useEffect(() => {
    if (!isDue) return;
    const timer = setTimeout(readAgain);
    return () => clearTimeout(timer);
  }, [isDue, readAgain]);
  return data;
}

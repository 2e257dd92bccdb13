import type { FileAccess } from "@riziro/shared/messages";
import { createContext, use, useMemo, useRef } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { splitDisplayPath } from "../../lib/display-path";
import { lastPartOf } from "../../lib/paths";
import { useOnLeaving } from "../../lib/use-on-leaving";
import { BasePathsContext } from "../picture-address";

/** For what a text names: its relative paths begin at its own folders, or where the session works. */
export function useFileAccess(sessionId: string): FileAccess {
  const basePaths = use(BasePathsContext);
  return useMemo(
    () => ({ sessionId, ...(basePaths.length > 0 && { candidateBasePaths: [...basePaths] }) }),
    [sessionId, basePaths],
  );
}

/** The files that a turn has worked on, the last one first, for the names in what it says of them. */
export const TouchedFilesContext = createContext<() => readonly string[]>(() => []);

const inSlashes = (path: string) => `/${path.replaceAll("\\", "/").replace(/^(\.?\/)+/, "")}`;

/**
 * Finds the file that a text means by a path: a relative one among those that were worked on; else where the path says;
 * else by its name in the session's folders. Fails, in words for the person, for what belongs to the system or holds keys.
 */
export async function findFile(
  path: string,
  access: FileAccess,
  searching: (requestId: string | undefined) => void = () => {},
  touched: readonly string[] = [],
): Promise<string | undefined> {
  const isRelative = splitDisplayPath(path).root === "";
  const meant = isRelative ? touched.filter((each) => inSlashes(each).endsWith(inSlashes(path))) : [];
  for (const each of new Set(meant)) {
    const described = await desktopAPI.describePath(each, access);
    if (described.kind !== "missing" && described.kind !== "denied") return described.path;
  }
  const described = await desktopAPI.describePath(path, access);
  if (described.kind === "denied") throw new Error("它属于系统，或者保存着密钥、登录信息，不在这里打开。");
  if (described.kind !== "missing") return described.path;
  if (!isRelative) return undefined;

  const requestId = crypto.randomUUID();
  searching(requestId);
  const { candidate, error } = await desktopAPI.searchFileCandidate({
    sessionId: access.sessionId!,
    requestId,
    targetName: lastPartOf(path),
    mode: "deep",
  });
  searching(undefined);
  if (error) throw new Error(error);
  return candidate?.path;
}

/** A search ends with the view that asked. */
export function useFindFile(access: FileAccess): (path: string) => Promise<string | undefined> {
  const searching = useRef<string>(undefined);
  useOnLeaving(() => void (searching.current && desktopAPI.cancelFileSearch(searching.current).catch(() => {})));
  const touched = use(TouchedFilesContext);
  return (path) => findFile(path, access, (requestId) => (searching.current = requestId), touched());
}

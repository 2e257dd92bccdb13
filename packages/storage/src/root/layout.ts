/*
 * Joins a root with the relative paths of `rootPlaces`, so a place added there appears here under
 * the same key. The session store's paths are picked from that layout, with a caller's overrides
 * first.
 */
import { join } from "node:path";
import { rootPlaces } from "./places";

export type ConfigLayout = { [Path in keyof typeof rootPlaces]: string } & { configDir: string };

/** Where everything lies under a configuration root. Nothing is created here. */
export function layoutOf(root: string): ConfigLayout {
  const paths = Object.entries(rootPlaces).map(([name, { path }]) => [name, join(root, path)]);
  return { ...(Object.fromEntries(paths) as Omit<ConfigLayout, "configDir">), configDir: root };
}

/** The layout of the agent session store of one root; a caller may place parts of it elsewhere. */
export interface SessionStorePaths {
  configDir: string;
  sessionsIndex: string;
  sessionsDir: string;
  blobsDir: string;
  graphDir: string;
  harnessDir: string;
  checkpointsDir: string;
  rewindDir: string;
  /**
   * Set only by the caller: the layout's own path of this name is not used as a default.
   */
  sdkConfigDir?: string;
  workspaceRoot?: string;
}

export function resolveSessionStorePaths(
  configDir: string,
  overrides: Partial<Omit<SessionStorePaths, "configDir">> = {},
): SessionStorePaths {
  const { sdkConfigDir, workspaceRoot, ...others } = overrides;
  const layout = layoutOf(configDir);
  // Resolved first because graphDir and harnessDir fall back to it: an override of `/a` for
  // sessionsDir moves all three to `/a`, unless the other two have overrides of their own.
  const sessionsDir = others.sessionsDir ?? layout.agentSessionsDir;
  return {
    configDir,
    sessionsIndex: others.sessionsIndex ?? layout.agentSessionsIndexPath,
    sessionsDir,
    blobsDir: others.blobsDir ?? layout.blobsDir,
    graphDir: others.graphDir ?? sessionsDir,
    harnessDir: others.harnessDir ?? sessionsDir,
    checkpointsDir: others.checkpointsDir ?? layout.agentCheckpointsDir,
    rewindDir: others.rewindDir ?? layout.agentRewindDir,
    ...(sdkConfigDir ? { sdkConfigDir } : {}),
    ...(workspaceRoot ? { workspaceRoot } : {}),
  };
}

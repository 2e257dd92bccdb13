import type { AgentWorkspace } from "@riziro/shared/messages";
import { atom } from "jotai";
import { appSettingsAtom } from "../settings/app-settings";

/** In the host's order, archived ones too. */
export const agentWorkspacesAtom = atom<readonly AgentWorkspace[]>([]);

/** Those that are not put away. */
export const usedWorkspacesAtom = atom((get) => get(agentWorkspacesAtom).filter(({ archived }) => !archived));

/** The workspace that was last chosen or worked in. */
export const chosenWorkspaceIdAtom = atom<string | null>(null);

/** Where a new session begins. */
export const currentWorkspaceIdAtom = atom((get) => {
  const workspaces = get(usedWorkspacesAtom);
  const chosenId = get(chosenWorkspaceIdAtom) ?? get(appSettingsAtom).agentWorkspaceId;
  const next = workspaces.find(({ slug }) => slug === "default") ?? workspaces[0];
  return (workspaces.find(({ id }) => id === chosenId) ?? next)?.id ?? null;
});

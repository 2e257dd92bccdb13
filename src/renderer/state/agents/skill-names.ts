import type { WorkspaceSkill } from "@riziro/shared/messages";
import { atom } from "jotai";
import { useEffect } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { followHost } from "../../lib/follow-host";
import type { Store } from "../core-target/core-target-atoms";
import { agentWorkspacesAtom } from "./workspaces";

/** Messages hold only the names of Skills' folders; people know a Skill by what it is called. */
export const skillNamesAtom = atom<ReadonlyMap<string, string>>(new Map());

/** Answers the Skills that an agent of the workspace may use. */
export async function loadSkills(store: Store, workspaceId: string | null | undefined): Promise<WorkspaceSkill[]> {
  const workspace = store.get(agentWorkspacesAtom).find(({ id }) => id === workspaceId);
  if (!workspace) return [];
  const { skills } = await desktopAPI.getWorkspaceCapabilities(workspace.slug);
  const usable = skills.filter(({ enabled, awaitsApproval }) => enabled && !awaitsApproval);
  const names = [...skills, ...usable.toReversed()].map(({ slug, name }) => [slug, name] as const);
  store.set(skillNamesAtom, (known) => new Map([...known, ...names]));
  // The workspace's own ones come first, and win over a global one of the same name.
  return usable.filter(({ slug }, place) => usable.findIndex((other) => other.slug === slug) === place);
}

export function useSkillNames(store: Store, workspaceId: string | null | undefined): void {
  useEffect(
    () =>
      followHost({
        name: "Skill 的名称",
        isOfSession: true,
        load: () => loadSkills(store, workspaceId),
        subscribe: (_, reload) => desktopAPI.onCapabilitiesChanged(reload),
        take() {},
      }),
    [store, workspaceId],
  );
}

/*
 * Gathers the Skills and MCP servers a preset may allow and brings them into the one shape the
 * pickers take. Without a workspace it asks for the global lists, otherwise for those of the
 * workspace, where switched-off entries stay listed but disabled.
 */
import { shownSkillDescription } from "@riziro/shared/skills";
import { desktopAPI } from "../../../lib/desktop-api";
import type { PickerItem } from "./value-picker";

interface CapabilityItems {
  skills: readonly PickerItem[];
  mcpServers: readonly PickerItem[];
}

/**
 * A Map keeps the place of the first entry and the content of the last one with the same value.
 */
const distinct = (items: readonly PickerItem[]) => [...new Map(items.map((item) => [item.value, item])).values()];

/** What there is to choose from: in one workspace, or of what all of them share. */
export async function loadCapabilityItems(workspaceSlug: string | undefined): Promise<CapabilityItems> {
  // Only undefined means global; an empty slug would still be asked for as a workspace.
  if (workspaceSlug === undefined) {
    const [skills, servers] = await Promise.all([desktopAPI.globalSkill.list(), desktopAPI.listGlobalMcpServers()]);
    return {
      skills: distinct(
        skills.map(({ slug, name, description }) => ({
          value: slug,
          label: name,
          hint: shownSkillDescription(description ?? ""),
        })),
      ),
      mcpServers: servers.map(({ name }) => ({ value: name, label: name })),
    };
  }
  const [skills, own, shared] = await Promise.all([
    desktopAPI.getWorkspaceSkills(workspaceSlug),
    desktopAPI.getWorkspaceMcpConfig(workspaceSlug),
    desktopAPI.listWorkspaceGlobalMcpServers(workspaceSlug),
  ]);
  const server = (name: string, isOn: boolean): PickerItem => ({
    value: name,
    label: name,
    disabled: !isOn,
    hint: isOn ? undefined : "已停用",
  });
  // Shared servers go in first, so the workspace's own one of the same name replaces them: a
  // shared "git" that is on and an own "git" that is off leave one disabled "git".
  return {
    skills: distinct(
      skills.map(({ slug, name, description, enabled }) => ({
        value: slug,
        label: name,
        disabled: !enabled,
        hint: enabled ? shownSkillDescription(description ?? "") : "已停用",
      })),
    ),
    mcpServers: distinct([
      ...shared.map(({ name, enabled }) => server(name, enabled)),
      ...Object.entries(own.servers).map(([name, { enabled }]) => server(name, enabled)),
    ]),
  };
}

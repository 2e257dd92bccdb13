/*
 * Lets the person narrow a share package: by kind of component for the whole package, and by
 * single items within each workspace. The parent owns the `ShareChoice`; the components here get
 * it as props and hand a changed copy up through `onChange`, from `WorkspaceItems` by way of
 * `WorkspaceSelection` to `ShareOptions`. At export time `selectionsOf` turns the choice into the
 * form for the request and drops picks whose kind is switched off. The picks themselves thus
 * survive when a kind is unticked and ticked again.
 */
import type { BackupComponent, BackupExportOptions, ShareExportPreview } from "@riziro/shared/messages";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";
import { Button } from "../../../ui/button";
import { Checkbox } from "../../../ui/checkbox";
import { SegmentedChoice } from "../../../ui/segmented-choice";
import { SettingRow } from "../../../ui/setting-row";
import { StatusNotice } from "../../../ui/status-notice";

/**
 * Picks within one workspace. Skills are held by slug and servers by name, the same keys that the
 * request uses.
 */
interface Chosen {
  skills: readonly string[];
  servers: readonly string[];
  hasSessions: boolean;
}
/**
 * Shared fallback for a workspace without an entry in the map. Updates spread it into new objects,
 * so it stays unchanged.
 */
const NOTHING: Chosen = { skills: [], servers: [], hasSessions: false };

export interface ShareChoice {
  components: BackupComponent[];
  /** By workspace; null for all workspaces. */
  selection: ReadonlyMap<string, Chosen> | null;
}

/**
 * Also the source of `allComponents`: a component added here gets a checkbox and goes into each
 * personal backup.
 */
const componentNames: Record<BackupComponent, string> = {
  skills: "Skills",
  mcp: "MCP 服务器",
  sessions: "工作区的对话",
  channels: "模型渠道（不含密钥）",
  chattools: "Chat 工具（不含密钥）",
};
export const allComponents = Object.keys(componentNames) as BackupComponent[];
/**
 * What a share package starts with; conversations, channels and chat tools have to be ticked by
 * hand.
 */
export const shareComponents: BackupComponent[] = ["skills", "mcp"];

/** Undefined for all workspaces. */
export function selectionsOf({ components, selection }: ShareChoice): BackupExportOptions["workspaceSelections"] {
  if (!selection) return undefined;
  const [hasSkills, hasServers] = [components.includes("skills"), components.includes("mcp")];
  // With only `skills` on, a workspace with skills ["a"], servers ["b"] and conversations becomes
  // `{ workspaceId, skillSlugs: ["a"], leavesOutSessions: true }`. Had it only the server, it
  // would fall out of the result.
  return [...selection].flatMap(([workspaceId, { skills, servers, hasSessions }]) => {
    const takesSessions = hasSessions && components.includes("sessions");
    const isChosen = takesSessions || (hasSkills && skills.length > 0) || (hasServers && servers.length > 0);
    // Absent keys and empty lists differ: a kind that is on but has no picks is sent as an empty
    // list, one that is off is not sent at all.
    return isChosen
      ? [
          {
            workspaceId,
            ...(hasSkills && { skillSlugs: [...skills] }),
            ...(hasServers && { mcpServerNames: [...servers] }),
            ...(!takesSessions && { leavesOutSessions: true }),
          },
        ]
      : [];
  });
}

interface ShareOptionsProps {
  choice: ShareChoice;
  onChange(choice: ShareChoice): void;
  fault: string | undefined;
  disabled: boolean;
}

export function ShareOptions({ choice, onChange, fault, disabled }: ShareOptionsProps) {
  const { components, selection } = choice;
  // A ticked component goes to the end, so the list follows the order of clicks. The workspace
  // selection is carried along untouched.
  const toggle = (component: BackupComponent, isOn: boolean) =>
    onChange({
      ...choice,
      components: isOn ? [...components, component] : components.filter((one) => one !== component),
    });
  // Choosing single workspaces begins with an empty map, so nothing is selected until the person
  // picks it. Going back to all sets null and discards the picks.
  return (
    <>
      <div className="flex flex-wrap gap-x-6 gap-y-2 px-4 py-3">
        {allComponents.map((component) => (
          <Checkbox
            key={component}
            label={componentNames[component]}
            checked={components.includes(component)}
            disabled={disabled}
            onChange={(isOn) => toggle(component, isOn)}
          />
        ))}
      </div>
      <SettingRow label="工作区" description="“全部”不含项目：它们的内容随项目文件夹保存，要分享时用“自选”选中">
        <SegmentedChoice
          aria-label="工作区范围"
          options={[
            { value: "all", label: "全部" },
            { value: "chosen", label: "自选" },
          ]}
          value={selection ? "chosen" : "all"}
          disabled={disabled}
          onChange={(value) => onChange({ ...choice, selection: value === "chosen" ? new Map() : null })}
        />
      </SettingRow>
      {selection && (
        <WorkspaceSelection
          components={components}
          selection={selection}
          onChange={(next) => onChange({ ...choice, selection: next })}
        />
      )}
      {fault && <StatusNotice message={fault} />}
    </>
  );
}

interface WorkspaceSelectionProps {
  components: readonly BackupComponent[];
  selection: ReadonlyMap<string, Chosen>;
  onChange(selection: ReadonlyMap<string, Chosen>): void;
}

function WorkspaceSelection({ components, selection, onChange }: WorkspaceSelectionProps) {
  const { value, failure, reload } = useHostData("可分享的内容", desktopAPI.migrationGetShareExportPreview);
  if (failure) return <StatusNotice message={`没能读取工作区的内容：${failure}`} onRetry={reload} />;
  if (!value) return <StatusNotice isLoading message="正在读取工作区的内容…" />;
  // The map is copied for each change, since React compares by reference and would miss a change
  // made in place. An emptied workspace keeps its entry, and `selectionsOf` filters it out.
  return (
    <ul className="flex max-h-80 flex-col divide-y divide-border overflow-y-auto">
      {value.workspaces.map((shared) => (
        <WorkspaceItems
          key={shared.workspace.id}
          shared={shared}
          components={components}
          chosen={selection.get(shared.workspace.id) ?? NOTHING}
          onChange={(chosen) => onChange(new Map(selection).set(shared.workspace.id, chosen))}
        />
      ))}
    </ul>
  );
}

interface WorkspaceItemsProps {
  shared: ShareExportPreview["workspaces"][number];
  components: readonly BackupComponent[];
  chosen: Chosen;
  onChange(chosen: Chosen): void;
}

function WorkspaceItems({ shared, components, chosen, onChange }: WorkspaceItemsProps) {
  const [isOpen, setIsOpen] = useState(false);
  const { workspace, skills, mcpServers } = shared;
  const canHaveSessions = components.includes("sessions");
  // Conversations count as one item, whatever their number: 3 skills, 2 servers and conversations
  // make 6. With 2 skills and the conversations picked, the row says 3/6.
  const total = skills.length + mcpServers.length + Number(canHaveSessions);
  const count = chosen.skills.length + chosen.servers.length + Number(canHaveSessions && chosen.hasSessions);
  // Without the check for 0 an empty workspace would count as fully selected.
  const isAll = total > 0 && count === total;
  // Conversations are included only while their component is on, so selecting all does not set a
  // pick that has no checkbox.
  const all = {
    skills: skills.map(({ slug }) => slug),
    servers: mcpServers.map(({ name }) => name),
    hasSessions: canHaveSessions,
  };
  const withItem = (list: readonly string[], item: string, isOn: boolean) =>
    isOn ? [...list, item] : list.filter((one) => one !== item);
  // A group needs both its component switched on and something to list. If neither group is left
  // and conversations are off too, a note takes their place.
  const [hasSkills, hasServers] = [
    components.includes("skills") && skills.length > 0,
    components.includes("mcp") && mcpServers.length > 0,
  ];
  return (
    <li className="px-4 py-2">
      <div className="flex items-center gap-2">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => setIsOpen(!isOpen)}
          className="flex min-w-0 flex-1 items-baseline gap-2 rounded-sm py-1 text-start text-control hover:text-primary"
        >
          <span className="one-line">{workspace.name}</span>
          <span className="shrink-0 text-caption text-muted-foreground">
            {count}/{total} 项
          </span>
        </button>
        <Button kind="quiet" size="small" disabled={total === 0} onClick={() => onChange(isAll ? NOTHING : all)}>
          {isAll ? "取消全选" : "全选"}
        </Button>
      </div>
      {isOpen && (
        <div className="flex flex-col gap-3 py-2 pl-2">
          {canHaveSessions && (
            <Checkbox
              label="对话"
              checked={chosen.hasSessions}
              onChange={(hasSessions) => onChange({ ...chosen, hasSessions })}
            />
          )}
          {hasSkills && (
            <fieldset className="flex flex-col gap-1.5">
              <legend className="mb-1.5 text-caption text-muted-foreground">Skills</legend>
              {skills.map(({ slug, name, enabled }) => (
                <Checkbox
                  key={slug}
                  label={enabled ? name : `${name} (已禁用)`}
                  checked={chosen.skills.includes(slug)}
                  onChange={(isOn) => onChange({ ...chosen, skills: withItem(chosen.skills, slug, isOn) })}
                />
              ))}
            </fieldset>
          )}
          {hasServers && (
            <fieldset className="flex flex-col gap-1.5">
              <legend className="mb-1.5 text-caption text-muted-foreground">MCP Servers</legend>
              {mcpServers.map(({ name, type }) => (
                <Checkbox
                  key={name}
                  label={`${name} (${type})`}
                  checked={chosen.servers.includes(name)}
                  onChange={(isOn) => onChange({ ...chosen, servers: withItem(chosen.servers, name, isOn) })}
                />
              ))}
            </fieldset>
          )}
          {!canHaveSessions && !hasSkills && !hasServers && (
            <p className="text-caption text-muted-foreground">此工作区没有可导出的项目</p>
          )}
        </div>
      )}
    </li>
  );
}

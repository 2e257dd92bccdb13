/*
 * Runs the page that lists and manages presets, either those of one workspace or, without a slug,
 * those shared by all. The loaded data is searched and split into sections, each row gets its
 * marks and menu, and the menu's deeds lead to host calls, to the editor or to a dialog.
 * Switching, defaults, removal and rebinding come from `usePresetChanges`, whose state feeds the
 * rebind dialog and both confirmations. Host calls made here are followed by `changes.changed()`
 * when they alter presets.
 */
import type { ProjectClaimState } from "@riziro/shared/messages";
import { BUILTIN_AGENT_PRESETS, presetReferenceTo, presetScopeOf, type AgentPreset } from "@riziro/shared/presets";
import { useAtomValue, useSetAtom } from "jotai";
import { Download, Files, History, Import, Plus, Upload } from "lucide-react";
import { useState } from "react";
import { aloud } from "../../lib/aloud";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { reviewedProjectIdAtom, usedWorkspacesAtom, useProjectStatus } from "../../state/agents";
import { Button } from "../../ui/button";
import { Confirmation } from "../../ui/confirmation";
import { EmptyState } from "../../ui/empty-state";
import { FoundNothing } from "../../ui/found-nothing";
import { IconButton } from "../../ui/icon-button";
import { Menu, MenuItem } from "../../ui/menu";
import { Notice } from "../../ui/notice";
import { CapabilityDataState, PromoteToGlobalDialog, SectionActions } from "../sharing";
import { AuditDialog } from "./audit-dialog";
import { PresetEditor } from "./editor/preset-editor";
import { ImportPresetFromWorkspaceDialog } from "./import-preset-dialog";
import { isOn, keyOf, marksOf, sectionsOf } from "./preset-list";
import { PresetMenu } from "./preset-menu";
import { PresetRow } from "./preset-row";
import { RebindDialog } from "./rebind-dialog";
import { ScopeDialog } from "./scope-dialog";
import { usePresetChanges } from "./use-preset-changes";
import type { PresetsData } from "./use-presets";

interface PresetsManagerProps {
  /** Undefined manages the presets that all workspaces share. */
  workspaceSlug: string | undefined;
  data: PresetsData;
  /**
   * Narrows the sections only. Export, bases and replacement candidates use the full list.
   */
  search: string;
}

/** Which preset is the default is asked for in the same way, but under no id. */
const isWaitingPreset = ({ kind, value, decision }: ProjectClaimState) =>
  kind === "preset" && decision !== "allowed" && "id" in (JSON.parse(value) as object);

/**
 * These dialogs share one state, so at most one of them is open. The editor, the rebind dialog and
 * the confirmations are controlled separately.
 */
type DialogName = "import" | "audit" | "promote" | "scope";

export function PresetsManager({ workspaceSlug, data, search }: PresetsManagerProps) {
  // Stands in until there is data, so the page renders at once. The empty state checks
  // `data.value` itself and therefore doesn't appear during loading.
  const { presets, defaultId, damagedFiles } = data.value ?? { presets: [], defaultId: "", damagedFiles: [] };
  const isGlobal = workspaceSlug === undefined;
  const workspaces = useAtomValue(usedWorkspacesAtom);
  // Undefined for the shared list, where the notice about waiting presets is then left out.
  const workspace = workspaces.find(({ slug }) => slug === workspaceSlug);
  // The filter checks the kind before it parses the value, so claims of other kinds are not read
  // as JSON here.
  const awaitingCount = useProjectStatus(workspace).claims.filter(isWaitingPreset).length;
  const reviewProject = useSetAtom(reviewedProjectIdAtom);
  const changes = usePresetChanges(workspaceSlug, data);
  const [dialog, setDialog] = useState<DialogName | null>(null);
  // The preset that the promote and scope dialogs are about. Closing leaves it set, so the
  // dialog's title keeps its name.
  const [subject, setSubject] = useState<AgentPreset>();
  // `count` is the editor's React key. Each opening raises it, which mounts a fresh editor without
  // the input of the previous one. Closing changes only `isOpen`, so the same editor stays mounted
  // and keeps its preset.
  const [editing, setEditing] = useState<{ count: number; isOpen: boolean; preset?: AgentPreset }>({
    count: 0,
    isOpen: false,
  });
  const close = () => setDialog(null);
  // Without a preset the key is left out of the new state, so the one edited before isn't carried
  // over and the editor starts a new preset. The button for a new preset wraps the call, as its
  // click event would otherwise arrive as the preset.
  const edit = (preset?: AgentPreset) =>
    setEditing(({ count }) => ({ count: count + 1, isOpen: true, ...(preset && { preset }) }));
  // React applies both updates in one render, so the dialog doesn't open with the preset of an
  // earlier call.
  const openWith = (name: DialogName, preset: AgentPreset) => {
    setSubject(preset);
    setDialog(name);
  };

  // Opens the copy in the editor right away, so that it can be changed. The refresh is requested
  // first, and the editor works from the returned preset without waiting for it.
  const copy = useAction("复制预设失败", async (preset: AgentPreset) => {
    const made = await desktopAPI.copyAgentPreset(workspaceSlug!, preset.id);
    changes.changed();
    edit(made);
  });
  // Unlike `copy`, this names its source by a full reference instead of an id, and ends with a
  // message rather than the editor.
  const freeze = useAction("复制预设失败", async (preset: AgentPreset) => {
    const made = await desktopAPI.copyPresetToWorkspace(presetReferenceTo(preset), workspaceSlug!);
    toast.success(`已在当前工作区创建「${made.name}」`);
    changes.changed();
  });
  // Serves both the export button, with all of the workspace's own presets, and a row's menu, with
  // a list of one.
  const save = useAction("导出预设失败", async (chosen: readonly AgentPreset[]) => {
    const ids = chosen.map(({ id }) => id);
    const path = await desktopAPI.exportAgentPresets(workspaceSlug!, ids);
    // An empty result brings no success message, since there is no path to show.
    if (path) toast.success(`已导出 ${ids.length} 个预设`, { description: path });
  });
  const load = useAction("导入预设失败", async () => {
    const result = await desktopAPI.importAgentPresets(workspaceSlug!);
    // Without a result nothing was imported, so neither a message nor a refresh follows.
    if (!result) return;
    // Is false when no preset was renamed. Spreading false adds no properties, so the message then
    // has no description.
    const renamed = result.renamedNames.length > 0 && `已有同名预设，这些改了名：${result.renamedNames.join("、")}`;
    toast.success(`已导入 ${result.imported.length} 个预设`, { ...(renamed && { description: renamed }) });
    changes.changed();
  });
  // Relies on `openWith` having set the subject before the dialog opened. The presets are
  // refreshed whether or not the call worked, but only success shows the message and closes the
  // dialog, so after a failure the user still has it open.
  async function promote(targets: string[], keepsCopy: boolean): Promise<void> {
    const work = desktopAPI.promoteWorkspacePresetToGlobal(workspaceSlug!, subject!.id, targets, keepsCopy);
    const hasWorked = await aloud("提升为全局预设失败", work);
    changes.changed();
    if (!hasWorked) return;
    toast.success(`已提升为全局预设：${subject!.name}`);
    close();
  }

  // Ignores the search: the export button takes every preset of the workspace scope, even those
  // filtered out of view. With none it is disabled.
  const own = presets.filter((preset) => presetScopeOf(preset) === "workspace");
  const sections = sectionsOf(presets, search);
  // The shared list gets the built-in presets added so that marks can name a built-in base and the
  // editor can offer it; a workspace's list is used as it came. Rebinding draws its replacements
  // from here too, leaving out presets that are switched off, those whose own base is invalid, and
  // the preset being rebound itself.
  const bases = isGlobal ? [...BUILTIN_AGENT_PRESETS, ...presets] : presets;
  return (
    <div className="flex flex-col gap-6">
      <SectionActions>
        {!isGlobal && (
          <Menu align="end" trigger={<Button icon={<Import />}>导入</Button>}>
            <MenuItem icon={<Upload />} onSelect={() => load.run()}>
              从文件导入…
            </MenuItem>
            <MenuItem icon={<Files />} onSelect={() => setDialog("import")}>
              从其他工作区导入…
            </MenuItem>
          </Menu>
        )}
        {!isGlobal && (
          <Button icon={<Download />} disabled={own.length === 0} onClick={() => save.run(own)}>
            导出
          </Button>
        )}
        <IconButton label="Agent 对预设的变更" icon={<History />} onClick={() => setDialog("audit")} />
        <Button kind="primary" icon={<Plus />} onClick={() => edit()}>
          新建预设
        </Button>
      </SectionActions>
      <CapabilityDataState data={data} />
      {workspace && awaitingCount > 0 && (
        <Notice
          tone="warning"
          actions={<Button onClick={() => reviewProject(workspace.id)}>查看请求</Button>}
          title={`有 ${awaitingCount} 个预设随项目而来，等待你确认`}
        >
          它们可能来自别人，在你允许之前不会出现在这里。
        </Notice>
      )}
      {damagedFiles.length > 0 && (
        <Notice tone="warning" title={`有 ${damagedFiles.length} 个预设文件无法读取`}>
          {damagedFiles.join("、")}。修复或删除这些文件后，预设会重新出现。
        </Notice>
      )}
      {data.value && sections.length === 0 && (
        <EmptyState
          title={search ? <FoundNothing>没有匹配的预设</FoundNothing> : "还没有全局预设"}
          description={search ? "试试更换搜索关键词。" : "全局预设只有一份，可以在多个工作区里使用。"}
        />
      )}
      {sections.map(({ scope, title, presets: shown }) => (
        <section key={scope} aria-label={title}>
          <h2 className="mb-2.5 text-control font-medium">
            {title} <span className="font-normal text-muted-foreground tabular-nums">{shown.length}</span>
          </h2>
          <ul className="divide-y divide-border rounded-lg border border-border">
            {shown.map((preset) => (
              <PresetRow
                key={keyOf(preset, workspaceSlug)}
                preset={preset}
                marks={marksOf(preset, bases)}
                isDefault={preset.id === defaultId}
                onOpen={() => edit(preset)}
                {...(!isGlobal && {
                  toggle: {
                    isOn: isOn(preset),
                    isBusy: changes.isBusy(preset),
                    // Receives the wanted state, not the current one.
                    onChange: (next: boolean) => changes.toggle(preset, next),
                  },
                })}
              >
                <PresetMenu
                  preset={preset}
                  isGlobalList={isGlobal}
                  isDefault={preset.id === defaultId}
                  deeds={{
                    edit,
                    setDefault: changes.setDefault,
                    clearDefault: changes.clearDefault,
                    copy: copy.run,
                    freeze: freeze.run,
                    // Wrapped because the export action expects a list, whereas a deed gets a
                    // single preset.
                    exportFile: (chosen) => save.run([chosen]),
                    // The dialog for this is rendered only in a workspace, as is the menu entry
                    // that leads here.
                    promote: (chosen) => openWith("promote", chosen),
                    // Offered by the menu in the shared list only; the dialog itself is rendered
                    // in both.
                    chooseWorkspaces: (chosen) => openWith("scope", chosen),
                    remove: changes.remove,
                  }}
                />
              </PresetRow>
            ))}
          </ul>
        </section>
      ))}
      <PresetEditor
        key={editing.count}
        isOpen={editing.isOpen}
        preset={editing.preset}
        workspaceSlug={workspaceSlug}
        presets={bases}
        isGlobal={isGlobal || (editing.preset !== undefined && presetScopeOf(editing.preset) === "user-global")}
        onClose={() => setEditing((now) => ({ ...now, isOpen: false }))}
        onSaved={changes.changed}
        onCopy={copy.run}
      />
      <RebindDialog
        {...changes.rebinding}
        replacements={bases.filter(
          ({ id, enabledInWorkspace, migrationStatus }) =>
            enabledInWorkspace !== false &&
            migrationStatus !== "invalid-base" &&
            id !== changes.rebinding.request?.preset.id,
        )}
      />
      <Confirmation
        {...changes.removal}
        description="没有会话在使用它。删除后无法恢复。"
        confirmLabel="删除"
        tone="danger"
      />
      <Confirmation
        {...changes.rivalry}
        title="仍要继续启用？"
        description="当前工作区同时存在同名的工作区预设与全局/元预设，同时启用可能导致配置重复或行为冲突，不推荐这样使用。是否仍要继续启用？"
        confirmLabel="继续启用"
      />
      <AuditDialog isOpen={dialog === "audit"} onClose={close} />
      <ScopeDialog isOpen={dialog === "scope"} preset={subject} onClose={close} onChanged={changes.changed} />
      {!isGlobal && (
        <>
          <ImportPresetFromWorkspaceDialog
            isOpen={dialog === "import"}
            workspaceSlug={workspaceSlug}
            onClose={close}
            onImported={changes.changed}
          />
          <PromoteToGlobalDialog
            isOpen={dialog === "promote"}
            onClose={close}
            title={`把「${subject?.name ?? ""}」提升为全局预设`}
            description="全局预设只有一份，可以在多个工作区里使用。先选择它在哪些工作区生效。"
            workspaces={workspaces}
            initialWorkspaceSlug={workspaceSlug}
            onConfirm={promote}
          />
        </>
      )}
    </div>
  );
}

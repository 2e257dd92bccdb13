/*
 * Shows the Skills of a workspace as searchable sections of cards, with notices above them and the
 * dialogs to open, create, import and promote them. The list comes in from outside and is not
 * edited here: a successful change calls `changes.changed`, and sections, counts and the open
 * Skill are worked out from the list on each render. One `changes` object serves the cards, the
 * open Skill and the question at the bottom, so a switch asks and looks busy in the same way
 * wherever it is pressed.
 */
import type { AgentWorkspace, WorkspaceSkill } from "@riziro/shared/messages";
import { useSetAtom } from "jotai";
import { Boxes, FileDown, FolderInput, Import, Plus } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { reviewedProjectIdAtom } from "../../state/agents";
import { Button } from "../../ui/button";
import { Confirmation } from "../../ui/confirmation";
import { EmptyState } from "../../ui/empty-state";
import { FoundNothing } from "../../ui/found-nothing";
import { Menu, MenuItem } from "../../ui/menu";
import { Notice } from "../../ui/notice";
import { CapabilityDataState, SectionActions, type CapabilityData } from "../sharing";
import { CardReminderBanner } from "./card-reminder-banner";
import { CreateSkillDialog } from "./create-skill-dialog";
import { SkillDetail } from "./detail/skill-detail";
import { importMarkdownSkill } from "./import-markdown-skill";
import { ImportSkillDialog } from "./import-skill-dialog";
import { PromoteSkillDialog } from "./promote-skill-dialog";
import { SkillCard } from "./skill-card";
import { isOwn, keyOf, matches, sectionsOf } from "./skill-list";
import { SkillSection } from "./skill-section";
import { useSkillChanges } from "./use-skill-changes";
import { WorkspaceSkillActions } from "./workspace-skill-actions";

interface WorkspaceSkillsProps {
  workspace: AgentWorkspace;
  skills: CapabilityData<readonly WorkspaceSkill[]>;
  /**
   * Narrows the sections only. The counts, the reminders and the open Skill come from the whole
   * list, so typing does not close what is open.
   */
  search: string;
}

/** The Skills that the agents of one workspace have, and those they could have. */
export function WorkspaceSkills({ workspace, skills: data, search }: WorkspaceSkillsProps) {
  // Without a value the list counts as empty in the sums below. The hint "暂无 Skill" tests
  // `data.value` itself, so a list that is not there yet is not reported as an empty one.
  const skills = data.value ?? [];
  // Gets the unfiltered list, so a rival that the search hides still raises the question.
  const changes = useSkillChanges(workspace.slug, skills);
  // One state for both dialogs, so they cannot be open together.
  const [dialog, setDialog] = useState<"create" | "import" | null>(null);
  /** The first of these that is there: a copy takes over from its original once it is listed. */
  const [openKeys, setOpenKeys] = useState<readonly string[]>([]);
  // Holds the Skill itself, not a key, so the dialog keeps its subject when the list changes. Both
  // the cards and the open Skill set it.
  const [promoted, setPromoted] = useState<WorkspaceSkill | null>(null);
  // Takes the work as an argument, so that the folder and the Markdown import share one busy state
  // and one failure text. The work answers whether anything was imported; on false nothing is
  // refreshed.
  const importing = useAction("导入 Skill 失败", async (work: () => Promise<boolean>) => {
    if (await work()) changes.changed();
  });
  async function importFolder(): Promise<boolean> {
    // Null means that nothing was imported: no message appears, and the false returned below keeps
    // `importing` from reporting a change.
    const imported = await desktopAPI.importSkillFolder(workspace.slug);
    if (imported) toast.success(`已导入 Skill：${imported.map(({ name }) => name).join("、")}`);
    return imported !== null;
  }
  // Tries the keys in order, and `?? []` makes `flatMap` drop those that the list does not have.
  // After copying, the keys may be `workspace:w` and `global:g`: while only the second is listed,
  // the original stays open, and once the first appears, the copy takes over without the view
  // closing in between. If no key is found, as after deleting the open Skill, the result is
  // undefined.
  const opened = openKeys.flatMap((key) => skills.find((skill) => keyOf(skill) === key) ?? [])[0];
  // Filters before grouping, so a section without a match vanishes with its heading, and the
  // number beside a heading counts matches.
  const sections = sectionsOf(skills.filter((skill) => matches(skill, search)));
  const updateCount = skills.filter(({ hasUpdate }) => hasUpdate).length;
  const awaitingCount = skills.filter(({ awaitsApproval }) => awaitsApproval).length;
  // Takes the workspace's id, whereas the calls to the host in this component go by its slug.
  const reviewProject = useSetAtom(reviewedProjectIdAtom);
  // Only own Skills are reminded of. One that awaits approval is left out, as the notice above
  // already counts it; it joins once approved if it still needs the reminder.
  const reminders = skills.filter((skill) => isOwn(skill) && skill.needsCardReminder && !skill.awaitsApproval);

  // An empty list and a search without a match get different hints, and `skills.length` tells them
  // apart. The introduction shows while every listed Skill is global and nothing is searched for.
  // Cards get `onPromote` only for own Skills that are on, the same condition that
  // `WorkspaceSkillActions` applies to its button, so both places offer promotion alike.
  return (
    <div className="flex flex-col gap-6">
      <SectionActions>
        <Menu
          align="end"
          trigger={
            <Button icon={<Import />} isBusy={importing.isBusy}>
              {importing.isBusy ? "导入中…" : "导入"}
            </Button>
          }
        >
          <MenuItem icon={<FolderInput />} onSelect={() => importing.run(importFolder)}>
            从文件夹导入…
          </MenuItem>
          <MenuItem icon={<Boxes />} onSelect={() => setDialog("import")}>
            从其他工作区导入…
          </MenuItem>
          <MenuItem icon={<FileDown />} onSelect={() => importing.run(importMarkdownSkill)}>
            从 Markdown 导入为全局 Skill…
          </MenuItem>
        </Menu>
        <Button kind="primary" icon={<Plus />} onClick={() => setDialog("create")}>
          新建 Skill
        </Button>
      </SectionActions>
      <CapabilityDataState data={data} />
      {updateCount > 0 && <Notice>有 {updateCount} 个 Skill 可更新到来源最新版本</Notice>}
      {awaitingCount > 0 && (
        <Notice
          tone="warning"
          actions={<Button onClick={() => reviewProject(workspace.id)}>查看请求</Button>}
          title={`有 ${awaitingCount} 个 Skill 随项目而来，等待你确认`}
        >
          它们可能来自别人，在你允许之前 Agent 不会使用。
        </Notice>
      )}
      <CardReminderBanner
        candidates={reminders.map((skill) => ({
          key: keyOf(skill),
          name: skill.name,
          target: {
            scope: "workspace",
            workspaceSlug: workspace.slug,
            skillSlug: skill.slug,
            ...(skill.workspaceSkillId && { workspaceSkillId: skill.workspaceSkillId }),
          },
        }))}
        onResolved={changes.changed}
      />
      {data.value && skills.length === 0 && (
        <EmptyState
          title="暂无 Skill"
          description="可以在 Agent 模式下让 Riziro 帮你联网查找并安装 Skill，或从其他工作区导入。"
        />
      )}
      {skills.length > 0 && !skills.some(isOwn) && !search && (
        <Notice title="Skill 是写给 Agent 的工作说明">
          把反复要交代的做法写成 Skill，Agent 遇到这类任务就会照着做。可以自己新建，从文件夹或其他工作区导入，也可以在
          Agent 模式下让 Riziro 帮你联网查找并安装。
        </Notice>
      )}
      {skills.length > 0 && sections.length === 0 && (
        <EmptyState title={<FoundNothing>没有匹配的 Skill</FoundNothing>} description="试试更换搜索关键词。" />
      )}
      {sections.map(({ title, skills: shown }) => (
        <SkillSection
          key={title}
          title={title}
          skills={shown}
          renderCard={(skill) => (
            <SkillCard
              key={keyOf(skill)}
              skill={skill}
              onOpen={() => setOpenKeys([keyOf(skill)])}
              onToggle={(enabled) => changes.toggle(skill, enabled)}
              isToggling={changes.isToggling(skill)}
              onUpdate={() => changes.update(skill)}
              isUpdating={changes.isUpdating(skill)}
              onPromote={isOwn(skill) && skill.enabled ? () => setPromoted(skill) : undefined}
            />
          )}
        />
      ))}
      <SkillDetail
        skill={opened}
        workspaceSlug={workspace.slug}
        renderActions={(skill) => (
          <WorkspaceSkillActions
            skill={skill}
            workspaceSlug={workspace.slug}
            changes={changes}
            onPromote={() => setPromoted(skill)}
            onCopied={(workspaceSkillId) => setOpenKeys([keyOf({ workspaceSkillId }), ...openKeys])}
          />
        )}
        onChanged={changes.changed}
        onClose={() => setOpenKeys([])}
      />
      <CreateSkillDialog
        isOpen={dialog === "create"}
        onClose={() => setDialog(null)}
        workspaceSlug={workspace.slug}
        onCreated={changes.changed}
      />
      <ImportSkillDialog
        isOpen={dialog === "import"}
        onClose={() => setDialog(null)}
        workspaceSlug={workspace.slug}
        installed={skills}
        onImported={changes.changed}
      />
      <PromoteSkillDialog
        skill={promoted}
        workspaceSlug={workspace.slug}
        onClose={() => setPromoted(null)}
        onPromoted={changes.changed}
      />
      <Confirmation {...changes.question} />
    </div>
  );
}

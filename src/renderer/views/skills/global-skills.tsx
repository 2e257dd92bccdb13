/*
 * Shows the global Skills as searchable sections of cards, with ways to create, import, copy and
 * delete them. Host records are first turned into the shape that the cards and the sheet share.
 * Each change ends in raising a shared revision count, which is how this view tells others that
 * their data is out of date. The open Skill is remembered by key and looked up again on each
 * render.
 */
import type { GlobalSkillRecord, WorkspaceSkill } from "@riziro/shared/messages";
import { useSetAtom } from "jotai";
import { Copy, FileDown, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { capabilityRevisionAtom } from "../../state";
import { Button } from "../../ui/button";
import { Confirmation } from "../../ui/confirmation";
import { EmptyState } from "../../ui/empty-state";
import { FoundNothing } from "../../ui/found-nothing";
import { Notice } from "../../ui/notice";
import { CapabilityDataState, SectionActions, type CapabilityData } from "../sharing";
import { CardReminderBanner } from "./card-reminder-banner";
import { CreateSkillDialog } from "./create-skill-dialog";
import { SkillDetail } from "./detail/skill-detail";
import { importMarkdownSkill } from "./import-markdown-skill";
import { SkillCard } from "./skill-card";
import { isBuiltin, keyOf, matches, sectionsOf } from "./skill-list";
import { SkillSection } from "./skill-section";

interface GlobalSkillsProps {
  skills: CapabilityData<readonly GlobalSkillRecord[]>;
  search: string;
}

/** A global Skill as the cards and the sheet show it. */
const shownSkillOf = ({ skillId, type, ...skill }: GlobalSkillRecord): WorkspaceSkill => ({
  slug: skill.slug,
  name: skill.name,
  version: skill.version,
  ...(skill.description && { description: skill.description }),
  enabled: true,
  sourceSkillId: skillId,
  sourceSkillType: type,
});

/** The Skills that all workspaces share. */
export function GlobalSkills({ skills: data, search }: GlobalSkillsProps) {
  const skills = data.value;
  const tellOthers = useSetAtom(capabilityRevisionAtom);
  // Raised by a function, so two changes close together both count.
  const changed = () => tellOthers((count) => count + 1);
  const [isCreating, setIsCreating] = useState(false);
  // A key and not the Skill itself, so the sheet gets the current record after a refresh. If the
  // record is gone, the lookup finds nothing, and the undefined result closes the sheet.
  const [openKey, setOpenKey] = useState<string | null>(null);
  // Kept unfiltered, apart from the sections below. The sheet looks its Skill up here, so typing a
  // search does not close it, and the empty state can tell "nothing matches" from "nothing there".
  const shown = (skills ?? []).map(shownSkillOf);
  const sections = sectionsOf(shown.filter((skill) => matches(skill, search)));

  // The import answers false when no Markdown file was picked, and then nothing is announced as
  // changed. A thrown error goes to the action instead.
  const importing = useAction("导入全局 Skill 失败", async () => {
    if (await importMarkdownSkill()) changed();
  });
  return (
    <div className="flex flex-col gap-6">
      <SectionActions>
        <Button icon={<FileDown />} isBusy={importing.isBusy} onClick={() => importing.run()}>
          {importing.isBusy ? "导入中…" : "从 Markdown 导入"}
        </Button>
        <Button kind="primary" icon={<Plus />} onClick={() => setIsCreating(true)}>
          新建全局 Skill
        </Button>
      </SectionActions>
      <CapabilityDataState data={data} />
      <CardReminderBanner
        candidates={(skills ?? []).flatMap(({ skillId, name, type, needsCardReminder }) =>
          type === "user-global" && needsCardReminder
            ? { key: skillId, name, target: { scope: "global" as const, skillId } }
            : [],
        )}
        onResolved={changed}
      />
      {skills && !shown.some((skill) => !isBuiltin(skill)) && !search && (
        <Notice title="暂无全局 Skill">全局 Skill 可跨工作区使用，创建后可在详情中管理生效范围。</Notice>
      )}
      {shown.length > 0 && sections.length === 0 && (
        <EmptyState title={<FoundNothing>没有匹配的 Skill，试试更换搜索关键词。</FoundNothing>} />
      )}
      {sections.map((section) => (
        <SkillSection
          key={section.title}
          {...section}
          renderCard={(skill) => <SkillCard key={keyOf(skill)} skill={skill} onOpen={() => setOpenKey(keyOf(skill))} />}
        />
      ))}
      <SkillDetail
        skill={shown.find((skill) => keyOf(skill) === openKey)}
        workspaceSlug=""
        renderActions={(skill) => <GlobalActions skill={skill} onChanged={changed} />}
        onChanged={changed}
        onClose={() => setOpenKey(null)}
      />
      <CreateSkillDialog
        isOpen={isCreating}
        onClose={() => setIsCreating(false)}
        workspaceSlug={null}
        onCreated={changed}
      />
    </div>
  );
}

/**
 * The buttons in the sheet's header for a global Skill. Any of them can be copied, while deleting
 * is offered only for one that is not built in and has to be confirmed first.
 */
function GlobalActions({ skill, onChanged }: { skill: WorkspaceSkill; onChanged(): void }) {
  // Present for every Skill that comes here, because shownSkillOf fills it from the record's
  // skillId.
  const skillId = skill.sourceSkillId!;
  const [isAsked, setIsAsked] = useState(false);
  const copy = useAction("复制失败", async () => {
    // The message uses the name that the host returns for the copy, which need not be the name of
    // the source.
    const { name } = await desktopAPI.globalSkill.copyToUser(skillId);
    toast.success(`已复制为全局 Skill：${name}`);
    onChanged();
  });
  const remove = useAction("删除全局 Skill 失败", async () => {
    try {
      // The second argument repeats the id behind a fixed word: for the id abc it is delete:abc.
      await desktopAPI.globalSkill.deleteUser(skillId, `delete:${skillId}`);
      toast.success(`已删除全局 Skill：${skill.name}`);
      onChanged();
    } finally {
      // Closes the question after a failure too, so the person has to ask for the deletion anew
      // instead of confirming again in place.
      setIsAsked(false);
    }
  });
  return (
    <>
      <Button icon={<Copy />} isBusy={copy.isBusy} onClick={() => copy.run()}>
        复制一份
      </Button>
      {!isBuiltin(skill) && (
        <Button icon={<Trash2 />} tone="danger" onClick={() => setIsAsked(true)}>
          删除
        </Button>
      )}
      <Confirmation
        isOpen={isAsked}
        title={`删除全局 Skill「${skill.name}」？`}
        description="它的说明和文件会一起删除，无法恢复。还在使用它的工作区需要先停用。"
        confirmLabel="删除"
        tone="danger"
        isBusy={remove.isBusy}
        onConfirm={() => remove.run()}
        onCancel={() => setIsAsked(false)}
      />
    </>
  );
}

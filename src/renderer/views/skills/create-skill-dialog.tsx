/*
 * Lets somebody write a new Skill, for one workspace or for all, and has the host create it. What
 * is typed is kept as it stands, and the name, slug and description that are sent get worked out
 * from it, with a pasted SKILL.md filling in for empty fields. The form's button and the guard for
 * unsaved edits both go through `write`. The dialog stays mounted while closed, so its fields are
 * emptied once it has closed.
 */
import { parseFrontmatterFields } from "@riziro/shared/skills";
import { useState } from "react";
import { UnsavedEditsGuard } from "../../controls/unsaved-edits-guard";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { FormDialog } from "../../ui/form-dialog";
import { TextArea } from "../../ui/text-area";
import { TextField } from "../../ui/text-field";
import { slugFromTitle } from "./imported-markdown";

interface CreateSkillDialogProps {
  isOpen: boolean;
  onClose(): void;
  /** Null makes a global Skill. */
  workspaceSlug: string | null;
  onCreated(slug: string): void;
}

const texts = {
  workspace: {
    title: "新建工作区 Skill",
    description: "创建后仅在当前工作区可见和生效。",
    confirm: "创建 Skill",
    created: "已创建工作区 Skill：",
    failure: "创建工作区 Skill 失败",
  },
  global: {
    title: "新建全局 Skill",
    description: "创建后在所有工作区生效；不需要它的工作区，可在详情页移除。",
    confirm: "创建全局 Skill",
    created: "已创建全局 Skill：",
    failure: "创建全局 Skill 失败",
  },
};
interface NewSkill {
  name: string;
  /** Undefined until somebody writes one: then it follows the name. */
  slug?: string;
  description: string;
  content: string;
}
const emptySkill: NewSkill = { name: "", description: "", content: "" };

export function CreateSkillDialog({ isOpen, onClose, workspaceSlug, onCreated }: CreateSkillDialogProps) {
  // Null alone stands for global; the same test in `write` picks the call, so the words and the
  // deed go together.
  const text = workspaceSlug === null ? texts.global : texts.workspace;
  const [skill, setSkill] = useState(emptySkill);
  /** A whole SKILL.md may have been pasted, which says who it is. */
  const pasted = parseFrontmatterFields(skill.content);
  // A typed name goes before the one in the pasted text, and one made of spaces counts as none.
  const name = skill.name.trim() || (pasted.name ?? "");
  // `??` and not `||`: a slug that somebody has emptied stays empty instead of springing back to
  // the one made from the name. Without a name there is no slug either, and `write` refuses both
  // cases.
  const slug = skill.slug ?? (name && slugFromTitle(name, "skill"));
  const set = (field: keyof NewSkill) => (value: string) => setSkill({ ...skill, [field]: value });

  // Tells whether the Skill was created. False means that a field is missing and the dialog should
  // stay open; a failure of the host is thrown on to whoever called.
  async function write(): Promise<boolean> {
    if (!name || !slug.trim()) {
      toast.error("请填写 Skill 名称和 slug");
      return false;
    }
    // No agent gets a Skill that says nothing of itself, or nothing at all.
    const description = skill.description.trim() || pasted.description || name;
    // Content that is not blank is sent untouched, including the frontmatter of a pasted file.
    // Blank content becomes a heading: the name 代码审查 gives "# 代码审查" and a line break.
    const content = skill.content.trim() ? skill.content : `# ${name}\n`;
    const folder = slug.trim();
    if (workspaceSlug === null) await desktopAPI.globalSkill.createUser(folder, name, description, content);
    else await desktopAPI.createWorkspaceSkill(workspaceSlug, folder, name, description, content);
    toast.success(`${text.created}${name}`);
    // Gets the trimmed slug, the same that was sent to the host, so the caller can find the new
    // Skill by it.
    onCreated(folder);
    return true;
  }
  // Closes only after a true result, so that a missing field or a failed call leaves what was
  // typed in place.
  const create = useAction(text.failure, async () => {
    if (await write()) onClose();
  });
  return (
    <>
      <FormDialog
        isOpen={isOpen}
        onClose={() => !create.isBusy && onClose()}
        onClosed={() => setSkill(emptySkill)}
        title={text.title}
        description={text.description}
        submitLabel={create.isBusy ? "创建中…" : text.confirm}
        isBusy={create.isBusy}
        onSubmit={create.run}
      >
        <div className="flex flex-col gap-4">
          <div className="grid gap-4 sm:grid-cols-2">
            <TextField label="名称 *" placeholder="如：代码审查" value={skill.name} onChange={set("name")} />
            <TextField
              label="文件夹名（slug）*"
              placeholder="如：code-review"
              description="用小写字母、数字和连字符。"
              value={slug}
              onChange={set("slug")}
            />
          </div>
          <TextField
            label="描述"
            placeholder="一句话说明这个 Skill"
            description="Agent 靠它判断什么时候该用这个 Skill，写清楚适用的任务。留空时用名称代替。"
            value={skill.description}
            onChange={set("description")}
          />
          <div className="[&_textarea]:font-mono">
            <TextArea
              label="SKILL.md 内容"
              placeholder={"# 代码审查\n\n在这里填写 Skill 使用说明……"}
              minHeight={200}
              value={skill.content}
              onChange={set("content")}
            />
          </div>
        </div>
      </FormDialog>
      <UnsavedEditsGuard
        isDirty={isOpen && Boolean(skill.name || skill.description || skill.content)}
        isSaving={create.isBusy}
        save={write}
        discard={onClose}
      />
    </>
  );
}

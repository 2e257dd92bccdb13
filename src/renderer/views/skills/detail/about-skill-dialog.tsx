/*
 * Edits the name and description of a Skill and leaves the storing to the caller's `onSave`. The
 * dialog closes when that promise is fulfilled; if it fails, the dialog and the typed text remain.
 */
import { useState } from "react";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { FormDialog } from "../../../ui/form-dialog";
import { TextArea } from "../../../ui/text-area";
import { TextField } from "../../../ui/text-field";

interface AboutSkillDialogProps {
  isOpen: boolean;
  onClose(): void;
  name: string;
  description: string;
  onSave(about: { name: string; description: string }): Promise<void>;
}

/** What agents read of a Skill before they decide to use it. */
export function AboutSkillDialog({ isOpen, onClose, onSave, ...stored }: AboutSkillDialogProps) {
  // Holds just the fields that were touched. The others keep following the props, even if the
  // Skill changes while the dialog is open, and emptying this on close brings back the stored
  // texts.
  const [edits, setEdits] = useState<Partial<typeof stored>>({});
  const about = { ...stored, ...edits };
  const save = useAction("保存失败", async () => {
    // The name cannot be blank here, since `canSubmit` checks the same trimmed text; the
    // description may be.
    await onSave({ name: about.name.trim(), description: about.description.trim() });
    toast.success("已保存");
    onClose();
  });
  return (
    <FormDialog
      isOpen={isOpen}
      onClose={() => !save.isBusy && onClose()}
      onClosed={() => setEdits({})}
      title="编辑名称和描述"
      description="Agent 靠它们判断什么时候该用这个 Skill。"
      canSubmit={about.name.trim() !== ""}
      isBusy={save.isBusy}
      onSubmit={save.run}
    >
      <div className="flex flex-col gap-4">
        <TextField label="名称" value={about.name} onChange={(name) => setEdits({ ...edits, name })} />
        <TextArea
          label="描述"
          value={about.description}
          onChange={(description) => setEdits({ ...edits, description })}
        />
      </div>
    </FormDialog>
  );
}

/*
 * Edits a preset or makes a new one in a dialog with four tabs. The form values live here, and
 * every tab gets them with what the chosen base hands down and reports partial changes back. The
 * values are compared with those from the opening, and that difference decides both whether there
 * is anything to lose and what is sent. Saving checks the name, writes through savePreset, reports
 * the result and then closes. A built-in preset is shown with its fields disabled and can only be
 * copied.
 */
import type { AgentPreset } from "@riziro/shared/presets";
import { useSetAtom } from "jotai";
import { useState } from "react";
import { UnsavedEditsGuard } from "../../../controls/unsaved-edits-guard";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { leaveEditsAtom } from "../../../state";
import { Button } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";
import { ScrollRegion } from "../../../ui/scroll-region";
import { Tabs } from "../../../ui/tabs";
import { CapabilityPart } from "./capability-part";
import {
  buildPresetBaseOptions,
  changesBetween,
  inheritedFrom,
  toPresetFormValues,
  type PresetFormValues,
} from "./form-values";
import { savePreset } from "./save-preset";
import { TextPart } from "./text-part";
import { ToolTrimming } from "./tool-trimming";
import { WorkingChoices } from "./working-choices";

interface PresetEditorProps {
  isOpen: boolean;
  /** Undefined makes a new one. */
  preset: AgentPreset | undefined;
  /** Of a preset that belongs to one workspace, or is only looked at there; undefined for a global one. */
  workspaceSlug: string | undefined;
  /** All that could be its base. */
  presets: readonly AgentPreset[];
  /**
   * Chooses the host's global calls, leaves workspace presets out of the bases and offers the
   * Skills and servers that all workspaces share.
   */
  isGlobal: boolean;
  onClose(): void;
  onSaved(preset: AgentPreset): void;
  /** Of a built-in preset, which nobody can change. */
  onCopy(preset: AgentPreset): void;
}

const tabs = [
  { value: "text", label: "说明" },
  { value: "work", label: "模型与权限" },
  { value: "tools", label: "工具" },
  { value: "more", label: "Skill 与 MCP" },
] as const;
/**
 * Taken from the list above, so a new tab needs no second entry here.
 */
type Tab = (typeof tabs)[number]["value"];

/** Give it a new key for each opening: it begins with what the preset was then. */
export function PresetEditor(props: PresetEditorProps) {
  const { isOpen, preset, workspaceSlug, presets, isGlobal, onClose, onSaved } = props;
  const leaveEdits = useSetAtom(leaveEditsAtom);
  // Worked out once, at mounting. A later preset prop does not move it, so the comparison is with
  // what the person began from, and a reused key would keep the old values.
  const [before] = useState(() => toPresetFormValues(preset ?? {}));
  const [values, setValues] = useState(before);
  const [tab, setTab] = useState<Tab>("text");
  // Set by a failed attempt to save. The error is shown only while the name is still blank, so
  // typing one removes it.
  const [hasNoName, setHasNoName] = useState(false);
  const bases = buildPresetBaseOptions(presets, workspaceSlug, isGlobal, preset);
  // Builds on the latest state, so that two changes within one event do not overwrite each other.
  const change = (changed: Partial<PresetFormValues>) => setValues((now) => ({ ...now, ...changed }));
  // Follows the base now chosen in the form, not the saved one, so all tabs show the effect before
  // anything is stored.
  const inherited = inheritedFrom(values.baseKey, presets, workspaceSlug);
  const isFixed = preset?.isBuiltin === true;
  // Asks the same function that makes the update, so a field typed back to its old text counts as
  // unchanged.
  const isDirty = Object.keys(changesBetween(before, values, bases)).length > 0;

  // Tells whether the preset was saved and leaves closing to the caller, as both the save action
  // and the guard for unsaved edits use it. If savePreset fails, the error passes on and onSaved
  // is not called.
  async function write(): Promise<boolean> {
    if (!values.name.trim()) {
      setHasNoName(true);
      // The name field exists only on this tab, so the error would go unseen on another.
      setTab("text");
      return false;
    }
    const changes = changesBetween(before, values, bases);
    const saved = await savePreset({ preset, isGlobal, workspaceSlug }, values.name, changes);
    toast.success(`${preset ? "已保存" : "已创建"}预设：${saved.name}`);
    onSaved(saved);
    return true;
  }
  // A missing name gives false, which keeps the dialog open with everything typed.
  const save = useAction("保存预设失败", async () => {
    if (await write()) onClose();
  });
  // Serves both the cancel button and the closing of the dialog; the latter is ignored while a
  // save is running.
  const leave = () => leaveEdits(onClose, "这个预设有未保存的修改，确定离开吗？");

  return (
    <>
      <Dialog
        isOpen={isOpen}
        onClose={() => !save.isBusy && leave()}
        asksBeforeLoss
        size="large"
        onOpenAutoFocus={(event) => {
          // An existing preset keeps the dialog's usual first focus.
          if (preset) return;
          // A new preset's name comes first, not the tabs.
          event.preventDefault();
          // Finds the name because the editor starts on the text tab, where that is the first
          // input.
          (event.target as HTMLElement).querySelector("input")?.focus();
        }}
        title={preset ? preset.name : isGlobal ? "新建全局预设" : "新建预设"}
        description={
          isFixed
            ? "内置预设不能修改。复制一份，就可以改成你想要的样子。"
            : "预设决定 Agent 怎样工作：它读到什么说明，能用哪些工具，有多大权限。改动从下一轮消息开始生效。"
        }
        {...(!isFixed && { onSubmit: save.run })}
        actions={
          isFixed ? (
            <>
              <Button onClick={onClose}>关闭</Button>
              <Button kind="primary" onClick={() => props.onCopy(preset)}>
                复制并修改
              </Button>
            </>
          ) : (
            <>
              <Button disabled={save.isBusy} onClick={leave}>
                取消
              </Button>
              <Button kind="primary" type="submit" isBusy={save.isBusy} disabled={preset !== undefined && !isDirty}>
                {preset ? "保存" : "创建预设"}
              </Button>
            </>
          )
        }
      >
        <Tabs<Tab> label="预设" tabs={tabs} value={tab} onChange={setTab}>
          {/* Of one height, so that the tabs stay where they are. */}
          <ScrollRegion className="-mx-1 h-113 px-1">
            {tab === "tools" && (
              <ToolTrimming values={values} inherited={inherited} isFixed={isFixed} onChange={change} />
            )}
            <fieldset disabled={isFixed} className="flex min-w-0 flex-col gap-4">
              {tab === "text" && (
                <TextPart
                  values={values}
                  inherited={inherited}
                  bases={bases}
                  hadBase={before.baseKey !== ""}
                  onChange={change}
                  error={hasNoName && !values.name.trim() ? "请填写预设名称" : undefined}
                />
              )}
              {tab === "work" && <WorkingChoices values={values} inherited={inherited} onChange={change} />}
              {tab === "more" && (
                <CapabilityPart
                  values={values}
                  inherited={inherited}
                  onChange={change}
                  workspaceSlug={isGlobal ? undefined : workspaceSlug}
                />
              )}
            </fieldset>
          </ScrollRegion>
        </Tabs>
      </Dialog>
      <UnsavedEditsGuard isDirty={isOpen && isDirty} isSaving={save.isBusy} save={write} discard={onClose} />
    </>
  );
}

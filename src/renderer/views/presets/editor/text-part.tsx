/*
 * Edits the preset's name, base, description and own prompt, and which built-in instructions are
 * hidden from the agent. It keeps no state: values come from the editor, and each field reports
 * its change back. The hidden sections mix two sources, the preset's own list, which can be
 * toggled, and that of its bases, which is shown marked and fixed.
 */
import { SUPPRESSIBLE_PROMPT_SECTIONS, type AgentPreset, type PromptSectionId } from "@riziro/shared/presets";
import { Select } from "../../../ui/select";
import { TextArea } from "../../../ui/text-area";
import { TextField } from "../../../ui/text-field";
import { Chip } from "./chip";
import type { PresetBaseOption, PresetFormValues } from "./form-values";

/**
 * Typed by section id, so a section added to that type without a label fails to compile.
 */
const sectionLabels: Record<PromptSectionId, string> = {
  subagents: "子会话",
  memory: "长期记忆",
  "task-graph": "任务图",
  automation: "定时任务",
};

interface TextPartProps {
  values: PresetFormValues;
  /** What the preset's bases have chosen. */
  inherited: Partial<AgentPreset>;
  onChange(change: Partial<PresetFormValues>): void;
  /**
   * Includes the choice without a base, whose key is empty.
   */
  bases: readonly PresetBaseOption[];
  /**
   * Whether there was a base when the editor opened. If it has since been cleared, the hint under
   * the field says what becomes of the inherited content.
   */
  hadBase: boolean;
  error: string | undefined;
}

/** What the preset is called, what it builds on, and what its agent reads. */
export function TextPart({ values, inherited, onChange: change, bases, hadBase, error }: TextPartProps) {
  // Just the preset's own list. A section the base hides is not copied into it, so it becomes free
  // again when another base is chosen.
  const { baseKey, suppressPromptSections: hidden } = values;
  // An empty key is found among the bases, so this is true only for a base that is named but not
  // offered, such as one switched off since.
  const isGone = !bases.some(({ key }) => key === baseKey);
  // Adds an entry for such a base, so that the select has an option for its present value. Once
  // another base is chosen, the entry disappears.
  const options = [...bases, ...(isGone ? [{ key: baseKey, label: "原来的预设（已停用或不可用）" }] : [])];
  return (
    <>
      <div className="grid gap-4 sm:grid-cols-2">
        <TextField
          label="名称"
          placeholder="如：代码审查"
          value={values.name}
          error={error}
          onChange={(name) => change({ name })}
        />
        <Select
          label="继承自"
          description={
            hadBase && !baseKey
              ? "保存后，原来继承的内容会留在这个预设里。"
              : "沿用它的说明、停用的工具和其他选择，再加上这里的。"
          }
          options={options.map(({ key, label }) => ({ value: key, label }))}
          value={baseKey}
          onChange={(key) => change({ baseKey: key })}
        />
      </div>
      <TextField
        label="描述"
        placeholder="一句话说明它适合什么工作"
        value={values.description}
        onChange={(description) => change({ description })}
      />
      <TextArea
        label="专属提示词"
        description="接在系统提示词后面，每轮都会读到。"
        placeholder={"## 审查方式\n\n- 先看改动的意图，再看实现"}
        minHeight={150}
        value={values.promptText}
        onChange={(promptText) => change({ promptText })}
      />
      <div className="flex flex-col gap-1.5">
        <p className="text-control font-medium">隐藏的内置说明</p>
        <div className="flex flex-wrap gap-1.5">
          {SUPPRESSIBLE_PROMPT_SECTIONS.map((section) => (
            <Chip
              key={section}
              tone="warning"
              label={sectionLabels[section]}
              tooltip={
                inherited.suppressPromptSections?.includes(section)
                  ? `已由“${inherited.name}”隐藏`
                  : `不再告诉 Agent 怎样使用${sectionLabels[section]}`
              }
              isMarked={hidden.includes(section) || inherited.suppressPromptSections?.includes(section) === true}
              isFixed={inherited.suppressPromptSections?.includes(section) === true}
              onClick={() =>
                change({
                  suppressPromptSections: hidden.includes(section)
                    ? hidden.filter((other) => other !== section)
                    : [...hidden, section],
                })
              }
            />
          ))}
        </div>
        <p className="text-caption text-muted-foreground">选中的，Agent 不再读到它的用法。</p>
      </div>
    </>
  );
}

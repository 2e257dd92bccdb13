/**
 * What can be set on a preset. The editor, imports, the agent's tools and the summary of a change all read this table,
 * so a field that is added here is known everywhere.
 */
import { withoutAbsent } from "../fields";
import { isRecord } from "../foreign-input";
import { PERMISSION_MODES } from "../permissions";
import { isPresetToolName, isToolGroupId } from "../product-tools";
import { EFFORT_LEVELS } from "../reasoning";
import { BUILTIN_AGENT_PRESETS } from "./builtin-presets";
import type { PresetDraft } from "./merge";
import { SUPPRESSIBLE_PROMPT_SECTIONS, type AgentPreset } from "./preset";

interface PresetField {
  /** For people: in the editor, and where a change is summed up. */
  label: string;
  /** For the model that fills it in. */
  description: string;
  /** What is wrong with a value, in the words that follow the field's name. */
  faultOf(value: unknown): string | undefined;
  /** The value as it is stored. Undefined when it says nothing, and so leaves the field out. */
  tidy?(value: unknown): unknown;
}

type PresetFieldName = keyof PresetDraft;

const isText = (value: unknown): value is string => typeof value === "string";
const trimmed = (value: unknown) => (isText(value) ? value.trim() : value);
const unlessBlank = (value: unknown) => (trimmed(value) === "" ? undefined : trimmed(value));
const unlessEmpty = (value: unknown) => (Array.isArray(value) && value.length === 0 ? undefined : value);

const textFault = (value: unknown) => (isText(value) ? undefined : "必须是字符串");
const idFault = (value: unknown) => (isText(value) && value.trim() ? undefined : "必须是非空字符串");
const listFault = (value: unknown) => (Array.isArray(value) && value.every(isText) ? undefined : "必须是字符串数组");

const listOf = (isKnown: (name: string) => boolean, kind: string) => (value: unknown) => {
  const fault = listFault(value);
  const unknown = fault ? [] : (value as string[]).filter((name) => !isKnown(name));
  return fault ?? (unknown.length > 0 ? `含非法${kind}: ${unknown.join(", ")}` : undefined);
};
const oneOf = (allowed: readonly string[]) => (value: unknown) =>
  allowed.includes(value as string) ? undefined : `非法: ${String(value)}（合法值: ${allowed.join(" / ")}）`;

const builtinIds = BUILTIN_AGENT_PRESETS.map(({ id }) => id);

export const PRESET_FIELDS: Readonly<Record<PresetFieldName, PresetField>> = {
  name: {
    label: "名称",
    description: "预设名称",
    faultOf: (value) => (idFault(value) ? "缺失或为空" : undefined),
    tidy: trimmed,
  },
  description: { label: "描述", description: "一句话描述", faultOf: textFault, tidy: trimmed },
  promptSections: {
    label: "专属提示词",
    description: "追加到系统提示词的专属段落",
    faultOf: listFault,
    tidy: unlessEmpty,
  },
  suppressPromptSections: {
    label: "隐藏的提示词段",
    description: "隐藏的内置提示词段",
    faultOf: listOf((name) => (SUPPRESSIBLE_PROMPT_SECTIONS as readonly string[]).includes(name), " key"),
    tidy: unlessEmpty,
  },
  disabledToolGroups: {
    label: "停用的工具组",
    description: "禁用的产品内置工具组",
    faultOf: listOf(isToolGroupId, "工具组"),
    tidy: unlessEmpty,
  },
  disabledTools: {
    label: "停用的单个工具",
    description: "禁用的单个产品内置工具短名",
    faultOf: listOf(isPresetToolName, "单工具短名"),
    tidy: unlessEmpty,
  },
  channelId: { label: "渠道", description: "默认渠道 ID", faultOf: idFault, tidy: unlessBlank },
  modelId: { label: "模型", description: "默认模型 ID", faultOf: idFault, tidy: unlessBlank },
  effort: {
    label: "推理强度",
    description: "推理强度；省略跟随默认",
    faultOf: oneOf(EFFORT_LEVELS),
    tidy: unlessBlank,
  },
  permissionMode: {
    label: "权限模式",
    description: "权限模式；省略跟随默认",
    faultOf: oneOf(PERMISSION_MODES),
    tidy: unlessBlank,
  },
  skillSlugs: { label: "可用 Skill", description: "Skill 白名单；省略表示不裁剪", faultOf: listFault },
  mcpServerNames: {
    label: "可用 MCP 服务器",
    description: "工作区 MCP 白名单；省略表示不裁剪",
    faultOf: listFault,
  },
  allowSubagents: {
    label: "子会话",
    description: "是否允许委派子 Agent；省略跟随默认",
    faultOf: (value) => (typeof value === "boolean" ? undefined : "必须是布尔值"),
  },
  basePresetId: {
    label: "继承自",
    description: "所继承的内置预设；省略表示独立预设",
    faultOf: (value) =>
      builtinIds.includes(value as string) ? undefined : `必须是内置预设 ID（${builtinIds.join(" / ")}）`,
  },
};

export const PRESET_FIELD_NAMES = Object.keys(PRESET_FIELDS) as PresetFieldName[];

/** What is wrong with the fields that are given, in the words that follow what they belong to. */
function presetFieldsFault(given: Partial<Record<PresetFieldName, unknown>>): string | undefined {
  for (const name of PRESET_FIELD_NAMES) {
    const fault = given[name] === undefined ? undefined : PRESET_FIELDS[name].faultOf(given[name]);
    if (fault) return `的 ${name} ${fault}`;
    if (name === "modelId" && given.channelId && !given.modelId) return "绑定 channelId 时必须同时提供 modelId";
  }
  return undefined;
}

const tidy = (name: PresetFieldName, value: unknown) => {
  const { tidy: form } = PRESET_FIELDS[name];
  return form ? form(value) : value;
};
const fieldsOf = (given: Record<string, unknown>, names: readonly PresetFieldName[]) =>
  Object.fromEntries(names.map((name) => [name, tidy(name, given[name] ?? undefined)]));
const namedIn = (given: Record<string, unknown>) => PRESET_FIELD_NAMES.filter((name) => given[name] !== undefined);

/** A preset's fields out of a file that people pass on. Whatever else is there stays behind. */
export function readPresetDraft(given: unknown, whose: string): PresetDraft {
  if (!isRecord(given)) throw new Error(`${whose}不是对象`);
  const { faultOf } = PRESET_FIELDS.name;
  const fault = faultOf(given.name) ? `的 name ${faultOf(given.name)}` : presetFieldsFault(given);
  if (fault) throw new Error(whose + fault);
  return withoutAbsent({ description: "", ...fieldsOf(given, namedIn(given)) } as PresetDraft);
}

/** A field that is not given stays as it is, and null clears it. */
export type PresetChanges = { [Name in PresetFieldName]?: PresetDraft[Name] | null };

/** The preset with the changes in it. What they hold beside the fields of the table stays behind. */
export function changePreset(preset: AgentPreset, given: unknown): AgentPreset {
  const changes = isRecord(given) ? given : {};
  const values = fieldsOf(changes, namedIn(changes));
  const next = {
    ...preset,
    ...values,
    description: "description" in values ? (values.description ?? "") : preset.description,
  } as AgentPreset;
  if (!next.name) throw new Error("预设名称不能为空");
  const fault = presetFieldsFault({ ...values, channelId: next.channelId, modelId: next.modelId });
  if (fault) throw new Error(`预设${fault}`);
  return withoutAbsent(next);
}

/** The fields that a change names, as people call them. */
export const changedFieldLabels = (changes: object): string[] =>
  namedIn(changes as Record<string, unknown>).map((name) => PRESET_FIELDS[name].label);

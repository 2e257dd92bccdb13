/** What a project asks for, in the words of the editors where people would set the same. */
import { asText, isRecord } from "@riziro/shared";
import type { ProjectClaim } from "@riziro/shared/messages";
import { PERMISSION_MODE_LABELS } from "@riziro/shared/permissions";
import { BUILTIN_AGENT_PRESETS, PRESET_FIELDS } from "@riziro/shared/presets";
import { TOOL_GROUPS, PRESET_TOOLS } from "@riziro/shared/product-tools";
import { EFFORT_LEVEL_LABELS } from "@riziro/shared/reasoning";

/**
 * Serves presets and servers alike. The entries below the spread win over a preset field of the
 * same name, and a field found in neither is shown by its raw name.
 */
const labels: Readonly<Record<string, string>> = {
  ...Object.fromEntries(Object.entries(PRESET_FIELDS).map(([field, { label }]) => [field, label])),
  basePresetReference: PRESET_FIELDS.basePresetId.label,
  id: "编号",
  defaultPresetId: "默认预设",
  defaultPresetReference: "默认预设",
  defaultPresetExplicitlyCleared: "不设默认预设",
  disabledGlobalPresetIds: "停用的全局预设",
  disabledWorkspacePresetIds: "停用的项目预设",
  type: "连接方式",
  command: "命令",
  args: "参数",
  env: "环境变量",
  files: "会运行的文件",
  url: "地址",
  headers: "请求头",
};

/** Fields that say nothing of what an agent is told or may do. */
const bookkeeping = ["version", "createdAt", "updatedAt"];

const builtinPresets = Object.fromEntries(BUILTIN_AGENT_PRESETS.map(({ id, name }) => [id, name]));

/** Only where a field knows these values: elsewhere somebody could have named something else so. */
const words: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  permissionMode: PERMISSION_MODE_LABELS,
  effort: EFFORT_LEVEL_LABELS,
  allowSubagents: { true: "允许", false: "不允许" },
  disabledToolGroups: Object.fromEntries(TOOL_GROUPS.map(({ id, label }) => [id, label])),
  disabledTools: Object.fromEntries(PRESET_TOOLS.map(({ name, label }) => [name, label])),
  basePresetId: builtinPresets,
  defaultPresetId: builtinPresets,
};

/**
 * Calls itself for each item of a list with the same field, so that items are looked up in the
 * words of that field: in disabledTools, "Bash" becomes 执行命令.
 */
function valueText(field: string, value: unknown): string {
  // Joined, the arguments ["a、b"] and ["a", "b"] would read the same; as JSON they stay apart.
  if (field === "args") return JSON.stringify(value);
  if (Array.isArray(value)) {
    const all = value.map((each) => valueText(field, each));
    return all.length === 0 ? "无" : all.join(field === "promptSections" ? "\n\n" : "、");
  }
  if (isRecord(value)) {
    // Only a reference with the builtin scope gets the builtin name. Another preset with the id
    // "standard" stays JSON and cannot pass for it.
    const isBuiltin = value.presetScope === "builtin-meta" && typeof value.presetId === "string";
    return (isBuiltin && builtinPresets[value.presetId as string]) || JSON.stringify(value);
  }
  // String() lets booleans find their words too: false looks up "false". A value without words is
  // shown as it is.
  return words[field]?.[String(value)] ?? asText(value);
}

interface ClaimWords {
  heading: string;
  details: { label?: string; text: string }[];
}

/**
 * For a server or a preset the value has to be JSON, otherwise the parsing throws to the caller.
 */
export function wordsOf({ kind, value }: ProjectClaim): ClaimWords {
  if (kind === "skill") {
    // Splits only before a checksum at the very end: "a · b · SHA-256 12ab" gives the heading "a ·
    // b" and the detail "SHA-256 12ab".
    const [heading = "", ...rest] = value.split(/ · (?=SHA-256 \w+$)/);
    return { heading, details: rest.map((text) => ({ text })) };
  }
  if (kind !== "mcp-server" && kind !== "preset") return { heading: value, details: [] };
  const { name, ...fields } = JSON.parse(value) as Record<string, unknown>;
  // Only empty strings are dropped; false, null and empty lists remain, since they can mean
  // something. Bookkeeping fields are left out for presets alone, so a server's "version" would be
  // shown.
  const details = Object.entries(fields)
    .filter(([field, each]) => each !== "" && !(kind === "preset" && bookkeeping.includes(field)))
    .map(([field, each]) => ({ label: labels[field] ?? field, text: valueText(field, each) }));
  return { heading: asText(name), details };
}

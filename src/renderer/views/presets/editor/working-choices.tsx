/*
 * Renders four selects of the preset form: model, effort, permission mode and subagents. Each
 * starts with an entry of value "" that follows the default and, where it is known, names what the
 * bases make of it. A choice goes up through `onChange` as a partial change, and the select shows
 * it once the parent passes new `values`. The model is the odd one out, as its single select
 * stands for two form fields.
 */
import { DEFAULT_PERMISSION_MODE, PERMISSION_MODE_LABELS, PERMISSION_MODES } from "@riziro/shared/permissions";
import type { AgentPreset } from "@riziro/shared/presets";
import { servedRuntimes } from "@riziro/shared/providers";
import { EFFORT_LEVEL_LABELS, EFFORT_LEVELS } from "@riziro/shared/reasoning";
import { useAtomValue } from "jotai";
import { channelsAtom } from "../../../state/channels/channel-list";
import { Select } from "../../../ui/select";
import type { PresetFormValues } from "./form-values";

interface WorkingChoicesProps {
  values: PresetFormValues;
  /** What the preset's bases have chosen. */
  inherited: Partial<AgentPreset>;
  onChange(change: Partial<PresetFormValues>): void;
}

/** The choice that makes none, with what it comes to. */
const followingDefault = (outcome?: string) => ({
  value: "",
  label: outcome ? `跟随默认（${outcome}）` : "跟随默认",
});
const efforts = EFFORT_LEVELS.map((value) => ({ value, label: EFFORT_LEVEL_LABELS[value] }));
const modeHints = {
  plan: "只读和规划，不改动任何东西",
  auto: "读取和修改普通文件直接进行，运行命令等操作先问你",
  bypassPermissions: "所有操作直接进行，不再询问",
};
const modes = PERMISSION_MODES.map((value) => ({
  value,
  label: PERMISSION_MODE_LABELS[value],
  description: modeHints[value],
}));
/**
 * Strings, because the empty string is needed as a third state beside yes and no: follow the
 * default.
 */
const subagents = [
  { value: "yes", label: "允许" },
  { value: "no", label: "不允许" },
];

/** With what an agent works, and how far it may go on its own. */
export function WorkingChoices({ values, inherited, onChange }: WorkingChoicesProps) {
  const channels = useAtomValue(channelsAtom) ?? [];
  // A select has one string per option, but a model is known only by channel and model together,
  // since two channels may offer the same model id. The JSON array keeps both parts separable
  // whatever characters they hold. Without a model the key is "", which is the value of the
  // default entry.
  const keyOf = (channelId: string, modelId: string) => (modelId ? JSON.stringify([channelId, modelId]) : "");
  const models = channels
    .filter((channel) => channel.enabled && servedRuntimes(channel).length > 0)
    .flatMap((channel) =>
      channel.models
        .filter(({ enabled }) => enabled)
        .map(({ id, name }) => ({ value: keyOf(channel.id, id), label: name || id, description: channel.name })),
    );
  const chosen = keyOf(values.channelId, values.modelId);
  // A stored model that is no longer offered gets an option of its own below, marked as
  // unavailable. Otherwise the select would hold a value that none of its options has.
  const isGone = chosen !== "" && !models.some(({ value }) => value === chosen);
  return (
    <div className="grid gap-4 sm:grid-cols-2">
      <Select
        label="模型"
        description="新会话从它开始；已经有对话的会话保留自己的模型。"
        options={[
          followingDefault(inherited.modelId),
          ...models,
          ...(isGone ? [{ value: chosen, label: `${values.modelId}（不可用）` }] : []),
        ]}
        value={chosen}
        onChange={(key) => {
          // Reverses `keyOf`: '["c1","m1"]' gives c1 and m1. The empty key gives two empty
          // strings, so channel and model are cleared together.
          const [channelId = "", modelId = ""] = key ? (JSON.parse(key) as string[]) : [];
          onChange({ channelId, modelId });
        }}
      />
      <Select
        label="思考强度"
        description="会话里另外选了强度时，以会话为准。"
        options={[followingDefault(inherited.effort && EFFORT_LEVEL_LABELS[inherited.effort]), ...efforts]}
        value={values.effort}
        onChange={(effort) => onChange({ effort })}
      />
      <Select
        label="权限模式"
        description="会话换上这个预设时采用；你在会话里选的更严格的模式会保留。"
        options={[
          {
            ...followingDefault(PERMISSION_MODE_LABELS[inherited.permissionMode ?? DEFAULT_PERMISSION_MODE]),
            ...(!inherited.permissionMode && { description: "原来会先问你的会话，换上它以后照样先问" }),
          },
          ...modes,
        ]}
        value={values.permissionMode}
        onChange={(permissionMode) => onChange({ permissionMode })}
      />
      <Select
        label="子会话"
        description="能不能把独立的工作委派出去。"
        options={[followingDefault(inherited.allowSubagents === false ? "不允许" : "允许"), ...subagents]}
        value={values.allowSubagents}
        onChange={(allowSubagents) =>
          onChange({ allowSubagents: allowSubagents as PresetFormValues["allowSubagents"] })
        }
      />
    </div>
  );
}

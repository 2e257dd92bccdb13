import { fallbackModelLabel } from "@riziro/shared/models";
import { useAtomValue, useSetAtom } from "jotai";
import { ChevronDown, CircleAlert, Plus } from "lucide-react";
import { useMemo, useRef, type ReactNode } from "react";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { channelsAtom } from "../../state/channels/channel-list";
import { PlanQuotaChip } from "../../controls/channels/plan-quota-view";
import { ProviderLogo } from "../../controls/channels/provider-logo";
import { addChannelAtom } from "../../state/settings/settings-dialog";
import { Button } from "../../ui/button";
import { OptionChooser } from "../../ui/option-chooser";
import { Popover } from "../../ui/popover";
import { ToolChip } from "../composer/toolbar/tool-chip";
import { SettingsFooter } from "../settings-footer";
import { mergeOfficialModels, type ModelBinding, type ModelOption } from "./model-options";
import { FollowedPlugin, PluginRoutingControl, usePluginRouting } from "./plugin-routing";

const keyOf = ({ channelId, modelId }: ModelBinding) => `${channelId}/${modelId}`;

function ModelNote({ model }: { model: ModelOption & { channelCount: number } }) {
  const { protocol, multiplier, isOfficial, channelCount } = model;
  return (
    <>
      {channelCount > 1 && `${channelCount} 个渠道 · `}
      {multiplier !== undefined && (
        <span title={isOfficial ? "计费倍率" : "模型倍率"}>{`${multiplier.toFixed(2)}x · `}</span>
      )}
      {protocol}
    </>
  );
}

interface ModelSelectorProps {
  /** "chat:" or "agent:" with the id of the conversation behind it. */
  conversation: string;
  models: readonly ModelOption[];
  /** None when what was chosen can no longer be used. */
  model: ModelOption | undefined;
  /** The chosen model that can no longer be used. */
  lostModelId?: string | undefined;
  isOpen: boolean;
  onOpenChange(isOpen: boolean): void;
  /** Stores the choice. The list stays open when that fails. */
  onChoose(model: ModelBinding): Promise<void>;
  /** The user has chosen and wants to go on writing. */
  onChosen(): void;
  /** How hard the model thinks: a word for the button, empty until it is known, and the control under the list. */
  effort?: { label: string; isOwnChoice: boolean; control: ReactNode };
}

/** Which model answers; without any, the way to the settings. */
export function ModelSelector({
  conversation,
  models,
  model,
  lostModelId,
  isOpen,
  effort,
  ...props
}: ModelSelectorProps) {
  const { onOpenChange } = props;
  const routing = usePluginRouting(conversation);
  const channels = useAtomValue(channelsAtom);
  const addChannel = useSetAtom(addChannelAtom);
  const hasChosen = useRef(false);
  const options = useMemo(
    () =>
      mergeOfficialModels(models, model).map((each) => ({
        value: keyOf(each),
        label: each.modelName,
        group: each.channelName,
        groupNote: <PlanQuotaChip channelId={each.channelId} />,
        icon: <ProviderLogo provider={each.provider} />,
        note: each.runtimeUnavailableReason ? "不可选" : <ModelNote model={each} />,
        description: each.runtimeUnavailableReason,
        disabled: each.runtimeUnavailableReason !== undefined,
      })),
    [models, model],
  );

  const choose = useAction("模型选择保存失败，请重试", async (key: string) => {
    const chosen = models.find((each) => keyOf(each) === key);
    if (!chosen) return void toast.error("模型配置已变化，请重新选择");
    if (chosen.runtimeUnavailableReason) return void toast.error(chosen.runtimeUnavailableReason);
    await props.onChoose({ channelId: chosen.channelId, modelId: chosen.modelId });
    hasChosen.current = true;
    onOpenChange(false);
  });

  if (channels?.length === 0) {
    return (
      <Button kind="quiet" icon={<Plus />} onClick={() => addChannel()}>
        添加渠道
      </Button>
    );
  }
  const lostName = lostModelId && fallbackModelLabel(lostModelId);
  const level = effort?.label && ` (${effort.label})`;
  const name = model && (effort ? `模型与思考 · ${model.modelName}${level}` : `模型：${model.modelName}`);
  return (
    <Popover
      label="选择模型"
      side="top"
      isList
      isOpen={isOpen}
      onOpenChange={onOpenChange}
      takesFocus={() => {
        const takes = hasChosen.current;
        hasChosen.current = false;
        if (takes) props.onChosen();
        return takes;
      }}
      trigger={
        <ToolChip
          label={name ?? (lostName ? `选择模型（${lostName} 已不可用）` : "选择模型")}
          tooltip={effort && name}
          icon={
            model ? (
              <ProviderLogo provider={model.provider} />
            ) : (
              channels && <CircleAlert aria-hidden className="text-warning" />
            )
          }
        >
          <span className="one-line min-w-0">{model?.modelName ?? lostName ?? "选择模型"}</span>
          {routing?.followed && <FollowedPlugin plugin={routing.followed} />}
          {model && effort?.label && (
            // The effort gives way before the model's name does, which would be cut off for a fraction of a pixel.
            <span className="min-w-0 shrink-99999">
              <span
                className={`one-line block ${effort.isOwnChoice ? "text-primary" : "text-muted-foreground"}`}
                // Without room for a letter or two nothing is left of it, instead of dots.
                style={{ maxWidth: `calc((100% - ${Math.min(effort.label.length, 2) + 0.5}em) * 999)` }}
              >
                · {effort.label}
              </span>
            </span>
          )}
          <ChevronDown aria-hidden className="size-3.5 shrink-0 text-muted-foreground" />
        </ToolChip>
      }
    >
      {options.length > 0 ? (
        <OptionChooser
          name="模型"
          isSearchable
          options={options}
          value={model ? keyOf(model) : null}
          onChoose={choose.run}
        />
      ) : (
        <p className="px-3 py-4 text-center text-muted-foreground">还没有启用的模型</p>
      )}
      {model && effort && <div className="shrink-0 border-t border-border px-3 pt-2 pb-3">{effort.control}</div>}
      {routing && <PluginRoutingControl choice={routing} />}
      <SettingsFooter tab="channels" onLeave={() => onOpenChange(false)}>
        管理渠道和模型
      </SettingsFooter>
    </Popover>
  );
}

/*
 * Shows official channels of one name and provider as a single entry that opens to their models.
 * The group is either a family, with one switch in its head, or a set of separate channels, each
 * with its own switch inside. Both kinds of toggle save through `desktopAPI` and put the returned
 * channel into the shared list, from which new props are expected to come. Health samples are
 * pooled per model across the group and drawn as a small bar beside the model's switch.
 */
import type { Channel, ChannelModel } from "@riziro/shared/messages";
import { describeProvider, isChannelAgentUsable, servedRuntimes } from "@riziro/shared/providers";
import { AGENT_RUNTIME_IDS, agentRuntimeLabel } from "@riziro/shared/sessions";
import { useStore } from "jotai";
import { ChevronRight } from "lucide-react";
import { useState } from "react";
import { ProviderLogo } from "../../../controls/channels/provider-logo";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { showChannelAtom } from "../../../state/channels/channel-list";
import { Badge } from "../../../ui/badge";
import { Switch } from "../../../ui/switch";
import { Tooltip } from "../../../ui/tooltip";
import { followAgentAvailability } from "../agent-defaults";
import { HEALTH_SLOTS, mergeHealth, type ModelHealth } from "./model-health";

interface OfficialGroupProps {
  /** With the same name and provider. */
  channels: readonly Channel[];
  /**
   * Keyed by channel id; a channel without an entry simply adds no samples.
   */
  health: ReadonlyMap<string, readonly ModelHealth[]>;
}

/** Channels that the account gives. The person decides only what of them is on. */
export function OfficialGroup({ channels, health }: OfficialGroupProps) {
  const store = useStore();
  const [isOpen, setIsOpen] = useState(false);
  const [first] = channels;
  // The group must hold at least one channel: with an empty array this destructuring throws.
  const { name, provider } = first!;
  // True only if each channel has a non-empty `familyId` equal to the first one's. A single
  // channel with an id is a family too, while one member without an id makes the whole group
  // separate channels.
  const isFamily = channels.every(({ familyId }) => familyId && familyId === first!.familyId);
  // Counted by id, so a model offered twice counts once: with a and b on in one channel, b and c
  // in another, the size is 3. Whether the channels themselves are on plays no part.
  const enabledModels = new Set(
    channels.flatMap(({ models }) => models.filter((one) => one.enabled)).map(({ id }) => id),
  );
  // Only membership matters here; the badges take their order from `AGENT_RUNTIME_IDS`.
  const runtimes = new Set(channels.flatMap(servedRuntimes));
  const label = describeProvider(provider)?.label ?? provider;

  const toggleChannel = useAction("渠道状态保存失败，请重试", async (channel: Channel) => {
    const updated = await desktopAPI.updateChannel(channel.id, { enabled: !channel.enabled });
    store.set(showChannelAtom, updated);
    // Runs on the saved record and after the list has it, so agent settings follow what was stored
    // and not what was asked for.
    await followAgentAvailability(updated, isChannelAgentUsable(updated));
  });
  const toggleModel = useAction("模型状态保存失败，请重试", async (channel: Channel, model: ChannelModel) => {
    // The update carries the channel's whole model list with one entry flipped, so it must be
    // built from the current list.
    const models = channel.models.map((one) => (one.id === model.id ? { ...one, enabled: !one.enabled } : one));
    store.set(showChannelAtom, await desktopAPI.updateChannel(channel.id, { models }));
  });
  // One flag for every switch in the group. Since a model toggle sends the whole list, a second
  // one started before the first is stored would send the old state of the first model back.
  const isBusy = toggleChannel.isBusy || toggleModel.isBusy;
  // Goes by model id across the group, so a model that two channels offer shows the same bar in
  // both. With 20 samples from each, the newest 32 of the 40 remain; with no samples the result is
  // undefined and the row has no bar.
  const healthOf = (modelId: string) =>
    mergeHealth(channels.flatMap(({ id }) => health.get(id) ?? []).filter((one) => one.modelId === modelId));

  // The family's switch stands beside the opening button, not in it, because a button may not
  // contain other controls and a click on the switch must not open the group.
  return (
    <div>
      <div className="flex min-h-12 items-center gap-3 px-4 py-2.5 text-control">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => setIsOpen(!isOpen)}
          className="flex min-w-0 flex-1 items-center gap-3 text-start"
        >
          <ProviderLogo provider={provider} isLarge />
          <span className="min-w-0 flex-1">
            <span className="block truncate">
              {name} · 官方{!isFamily && channels.length > 1 && ` · ${channels.length} 个渠道`}
            </span>
            <span className="block truncate text-caption text-muted-foreground">
              {isFamily
                ? `${label} 协议 · 当前账号 ${enabledModels.size} 个模型可用`
                : `${label} · ${enabledModels.size} 个模型已启用`}
            </span>
          </span>
          {AGENT_RUNTIME_IDS.map((id) => runtimes.has(id) && <Badge key={id}>{agentRuntimeLabel(id)}</Badge>)}
          <ChevronRight
            aria-hidden
            className={`size-4 shrink-0 text-muted-foreground transition-transform ${isOpen ? "rotate-90" : ""}`}
          />
        </button>
        {isFamily && (
          <Switch
            aria-label={`启用 ${name} 模型池`}
            checked={first!.enabled}
            disabled={isBusy}
            onChange={() => toggleChannel.run(first!)}
          />
        )}
      </div>
      {isOpen && (
        <div className="flex flex-col gap-2 border-t border-border px-4 py-3 text-control">
          {isFamily ? (
            <p className="text-caption text-muted-foreground">
              这是服务端汇流的模型池；普通/VIP 路由、上游主备与故障重试由后台自动处理。
            </p>
          ) : (
            channels.length > 1 && (
              <p className="text-caption text-muted-foreground">
                已合并 {channels.length} 个同名官方渠道；上游主备与重试由账户服务自动处理。
              </p>
            )
          )}
          {channels.map((channel) => (
            <section key={channel.id} aria-label={channel.name} className="flex flex-col">
              {!isFamily && (
                <div className="flex h-8 items-center justify-between font-medium">
                  {channel.name}
                  <Switch
                    aria-label={`启用 ${channel.name} 渠道`}
                    checked={channel.enabled}
                    disabled={isBusy}
                    onChange={() => toggleChannel.run(channel)}
                  />
                </div>
              )}
              {channel.models.length === 0 && <p className="text-muted-foreground">当前渠道暂无模型</p>}
              {channel.models.map((model) => {
                const known = healthOf(model.id);
                return (
                  <div key={model.id} className="flex h-8 items-center gap-3">
                    <span className="min-w-0 flex-1 truncate">{model.name}</span>
                    {known && <ModelAvailabilityBar health={known} />}
                    <Switch
                      aria-label={`启用 ${channel.name} 的 ${model.name}`}
                      checked={model.enabled}
                      disabled={isBusy}
                      onChange={() => toggleModel.run(channel, model)}
                    />
                  </div>
                );
              })}
            </section>
          ))}
        </div>
      )}
    </div>
  );
}

function ModelAvailabilityBar({ health: { availability, sampleCount, samples } }: { health: ModelHealth }) {
  // Empty slots go in front, so the newest sample stays at the right edge: 10 samples get 22
  // blanks before them. This relies on `mergeHealth` returning at most `HEALTH_SLOTS` samples,
  // oldest first; a longer list would get no blanks and widen the bar.
  const slots = [...Array.from({ length: HEALTH_SLOTS - samples.length }, () => undefined), ...samples];
  // Null is tested first because it would otherwise fall through to the danger tone. The limits
  // apply to the rounded percentage: 29 answered of 32 gives 91 and success, 28 gives 88 and
  // warning, 22 gives 69 and danger.
  const tone =
    availability === null
      ? "text-muted-foreground"
      : availability >= 90
        ? "text-success"
        : availability >= 70
          ? "text-warning"
          : "text-danger";
  const hint = availability === null ? "暂无可用性数据" : `最近 ${sampleCount} 次请求，可用率 ${availability}%`;
  // To assistive technology the bar is one image with a single label, so the 32 strokes are not
  // read out. Their index can serve as key because a slot is a fixed place and holds no state.
  return (
    <Tooltip text={hint}>
      <span
        role="img"
        aria-label={availability === null ? "暂无可用性数据" : `可用率 ${availability}%`}
        className="flex shrink-0 items-center gap-2"
      >
        <span className="flex gap-px">
          {slots.map((sample, place) => (
            <span
              key={place}
              className={`h-3 w-0.5 rounded-full ${!sample ? "bg-muted" : sample.status === "failure" ? "bg-danger" : "bg-success"}`}
            />
          ))}
        </span>
        <span className={`w-9 text-end text-caption tabular-nums ${tone}`}>
          {availability === null ? "—" : `${availability}%`}
        </span>
      </span>
    </Tooltip>
  );
}

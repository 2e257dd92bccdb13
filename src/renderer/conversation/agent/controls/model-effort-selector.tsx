/*
 * Renders the model picker of one session together with its effort slider and, for providers that
 * have it, a fast mode switch. The session's binding gives the runtime, channel and model; these
 * decide which models are listed and whether the host is asked for the model's own effort levels.
 * The level on show is then worked out from an unsaved choice, the session's level, the preset and
 * the global setting, in that order. Choices go to the host, and the record it returns is put into
 * the shared store.
 */
import {
  EFFORT_LEVEL_LABELS,
  isEffortLevel,
  nearestLevel,
  USUAL_EFFORT,
  type EffortLevel,
} from "@riziro/shared/reasoning";
import { AGENT_RUNTIMES, type AgentSessionRecord } from "@riziro/shared/sessions";
import { describeProvider } from "@riziro/shared/providers";
import { useAtomValue, useStore } from "jotai";
import { useCallback, useMemo, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { useChoice } from "../../../lib/use-choice";
import { useHostData } from "../../../lib/use-host-data";
import { showAgentSession } from "../../../state/agents";
import { AGENT_EFFORTS } from "../../../state/agents/efforts";
import { channelsAtom } from "../../../state/channels/channel-list";
import { useAppSetting } from "../../../state/settings/app-settings";
import { LevelSlider } from "../../../ui/level-slider";
import { Switch } from "../../../ui/switch";
import { buildModelOptions, isSameModel } from "../../models/model-options";
import { ModelSelector } from "../../models/model-selector";
import { useBinding } from "../binding";
import { chooseModel } from "./choose-model";

interface ModelEffortSelectorProps {
  session: AgentSessionRecord;
  presetEffort: EffortLevel | undefined;
  isOpen: boolean;
  onOpenChange(isOpen: boolean): void;
  onChosen(): void;
}

/** Which model works in a session, and how hard it thinks. */
export function ModelEffortSelector({ session, presetEffort, ...selector }: ModelEffortSelectorProps) {
  const store = useStore();
  const channels = useAtomValue(channelsAtom);
  const binding = useBinding(session.id);
  const { runtime, channelId, modelId } = binding;
  // A runtime that doesn't declare this flag counts as not knowing. The host is then never asked,
  // and the slider works with AGENT_EFFORTS.
  const { knowsModelEfforts = false } = AGENT_RUNTIMES[runtime];
  const models = useMemo(() => buildModelOptions(channels ?? [], runtime), [channels, runtime]);
  const { provider, baseUrl } = channels?.find(({ id }) => id === channelId) ?? {};
  // The model id travels with the answer, so a late or older answer can be told from one about the
  // current model. Without a provider or model the capability is null and no request is made.
  const load = useCallback(
    async () => ({
      capability:
        knowsModelEfforts && provider && modelId
          ? await desktopAPI.composer.agent.getReasoningCapability(provider, modelId, baseUrl)
          : null,
      modelId,
    }),
    [knowsModelEfforts, provider, modelId, baseUrl],
  );
  const { value: answer, failure } = useHostData("思考强度", load);
  /** What the host said of the model before says nothing about this one. */
  const isAsking = knowsModelEfforts && answer?.modelId !== modelId && failure === null;
  // After a switch from model A to B, the answer still carries A's id, so isAsking is true and A's
  // levels are withheld until B's answer comes. A failure ends the asking too, which leaves the
  // general levels usable.
  const capability = isAsking ? null : answer?.capability;

  const globalEffort = useAppSetting("agentEffort");
  // Null clears the session's level through updateEffort. For a real level, a known capability
  // selects the call: updateOpenAIThinkingLevel with one, updateEffort without.
  const save = useChoice("切换思考强度失败", async (chosen: EffortLevel | null) => {
    const { updateOpenAIThinkingLevel, updateEffort } = desktopAPI.composer.agent;
    if (chosen === null) return showAgentSession(store, await updateEffort(session.id, null));
    showAgentSession(store, await (capability ? updateOpenAIThinkingLevel : updateEffort)(session.id, chosen));
    toast.success(`思考强度已${capability ? "切换为" : "设为"}「${EFFORT_LEVEL_LABELS[chosen]}」`, {
      id: "agent-effort",
    });
  });
  const [hovered, setHovered] = useState<EffortLevel | null>(null);
  const levels = capability?.levels ?? AGENT_EFFORTS;
  // A session has one level, whichever model it was chosen for.
  const own = session.agentEffort ?? session.openAIThinkingLevel;
  // The preset goes before the global setting; values that are not effort levels are passed over.
  const usual = [presetEffort, globalEffort].find(isEffortLevel);
  // A choice still being saved comes first, so the slider needn't wait for the host before it
  // shows the new level.
  const chosen = [save.unsaved, own].find(isEffortLevel) ?? usual;
  // The host leaves it to a model that it does not know, until somebody chooses.
  const canLeaveToModel = !usual && knowsModelEfforts && !capability;
  // With no preset, global or session level and no capability from a runtime that knows model
  // efforts, this is true and the label reads 由模型决定. As soon as a capability is there,
  // USUAL_EFFORT stands in instead.
  const isLeftToModel = !chosen && canLeaveToModel;
  // A level chosen under another model may be missing from this one's list, so the nearest
  // available level is shown. The stored choice isn't rewritten by this.
  const level = isAsking || isLeftToModel ? undefined : nearestLevel(levels, chosen ?? USUAL_EFFORT);
  // No level has two readings: blank while the host is being asked, so that no wrong claim flashes
  // up, and 由模型决定 otherwise.
  const labelOf = (value: EffortLevel | undefined) =>
    value ? EFFORT_LEVEL_LABELS[value] : isAsking ? "" : "由模型决定";

  const setFastMode = useAction("切换快速模式失败", async (isOn: boolean) =>
    showAgentSession(store, await desktopAPI.updateSessionCodexFastMode(session.id, isOn)),
  );

  // The binding's status has three cases here: "ok" selects the matching option, any other set
  // status passes the id on as lost, and an unset status does neither.
  return (
    <ModelSelector
      {...selector}
      conversation={`agent:${session.id}`}
      models={models}
      model={binding.status === "ok" ? models.find((each) => isSameModel(binding, each)) : undefined}
      lostModelId={binding.status && binding.status !== "ok" ? modelId : undefined}
      onChoose={(model) => chooseModel(store, session.id, runtime, model)}
      effort={{
        label: labelOf(level),
        isOwnChoice: isEffortLevel(own),
        control: (
          <>
            <div className="flex items-baseline gap-3 pb-1.5">
              思考强度
              {canLeaveToModel && chosen && (
                <button
                  type="button"
                  onClick={() => save.choose(null)}
                  className="rounded-sm text-caption text-primary hover:underline"
                >
                  由模型决定
                </button>
              )}
              <span className="ml-auto text-muted-foreground">{labelOf(hovered ?? level)}</span>
            </div>
            <LevelSlider<EffortLevel>
              aria-label="思考强度"
              levels={levels.map((value) => ({ value, label: EFFORT_LEVEL_LABELS[value] }))}
              value={level}
              unchosen={labelOf(undefined)}
              onChange={save.choose}
              onHover={setHovered}
            />
            {describeProvider(provider ?? "")?.hasFastMode && (
              <div className="flex items-center justify-between gap-3 pt-3">
                <p>
                  快速模式
                  <span className="block text-caption text-muted-foreground">优先处理，订阅额度也用得更快</span>
                </p>
                <Switch
                  aria-label="快速模式"
                  checked={session.codexFastMode ?? false}
                  isBusy={setFastMode.isBusy}
                  onChange={setFastMode.run}
                />
              </div>
            )}
          </>
        ),
      }}
    />
  );
}

/*
 * Renders the menu that sets the runtime of a session and moves its model along with it. A change
 * first saves the runtime with the host, then picks a model that the new runtime can use and hands
 * it to chooseModel. The menu is fixed once the session no longer allows a switch, and also while
 * a run or a save is under way.
 */
import {
  AGENT_RUNTIMES,
  canSwitchAgentRuntime,
  RUNTIME_CHOICE,
  type AgentRuntime,
  type AgentSessionRecord,
} from "@riziro/shared/sessions";
import { useAtomValue, useStore } from "jotai";
import { Cpu } from "lucide-react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { agentStateOf, showAgentSession } from "../../../state/agents";
import { channelsAtom } from "../../../state/channels/channel-list";
import { ToolChip } from "../../composer/toolbar/tool-chip";
import { buildModelOptions, isSameModel } from "../../models/model-options";
import { useBinding } from "../binding";
import { ChoiceTool } from "./choice-tool";
import { chooseModel } from "./choose-model";

/** The engine of a session, which can be chosen until its first message. */
export function AgentRuntimeChooser({ session, onChosen }: { session: AgentSessionRecord; onChosen(): void }) {
  const store = useStore();
  const binding = useBinding(session.id);
  const channels = useAtomValue(channelsAtom) ?? [];
  const isBusy = useAtomValue(agentStateOf(session.id).isBusy);
  // Models that carry a reason for being unavailable are left out, so a change can't pick one, and
  // a runtime left with none gets the 没有可用的渠道 note.
  const modelsFor = (runtime: AgentRuntime) =>
    buildModelOptions(channels, runtime).filter((model) => !model.runtimeUnavailableReason);

  const change = useAction("切换内核失败", async (runtime: AgentRuntime) => {
    const models = modelsFor(runtime);
    // The present model is kept if the new runtime offers it too; otherwise the first usable one
    // is taken. With an empty list the runtime changes alone, and the app settings stay as they
    // were, because chooseModel is what writes them here.
    const model = models.find((each) => isSameModel(binding, each)) ?? models[0];
    const changed = await desktopAPI.composer.agent.updateRuntime(session.id, runtime);
    try {
      if (model) await chooseModel(store, session.id, runtime, model);
    } finally {
      showAgentSession(store, changed);
    }
  });

  const label = AGENT_RUNTIMES[binding.runtime].name;
  const isLocked = !canSwitchAgentRuntime(session);
  const isFixed = isLocked || isBusy || change.isBusy;
  // The order matters: a locked session is also fixed, so the lasting reason is tested first and
  // the passing one is left for busy states.
  const tooltip = isLocked
    ? `当前会话固定使用 ${label}；更换内核请新建会话`
    : isFixed
      ? "正在保存内核选择或开始运行"
      : `选择本会话内核（当前：${label}），首次发送后固定`;
  return (
    <ChoiceTool
      name="Agent 内核"
      options={RUNTIME_CHOICE.map((value) => ({
        value,
        label: AGENT_RUNTIMES[value].name,
        description: AGENT_RUNTIMES[value].purpose,
        note: modelsFor(value).length === 0 ? "没有可用的渠道" : undefined,
      }))}
      value={binding.runtime}
      isFixed={isFixed}
      onChange={change.run}
      onChosen={onChosen}
      trigger={
        <ToolChip icon={<Cpu />} label={`Agent 内核：${label}`} tooltip={tooltip} aria-disabled={isFixed || undefined}>
          <span className="one-line">{label}</span>
        </ToolChip>
      }
    >
      首次发送后固定
    </ChoiceTool>
  );
}

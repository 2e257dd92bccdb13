/*
 * Saves a model choice for one session through the host, then stores it in the app settings and
 * shows the returned record. If the host call rejects, neither settings nor state change.
 */
import { AGENT_RUNTIMES, type AgentRuntime } from "@riziro/shared/sessions";
import { desktopAPI } from "../../../lib/desktop-api";
import type { Store } from "../../../state";
import { showAgentSession } from "../../../state/agents";
import { appSettingsAtom, updateAppSettingsAtom } from "../../../state/settings/app-settings";
import type { ModelBinding } from "../../models/model-options";

/** Gives the session its model. New sessions begin with what was chosen last. */
export async function chooseModel(
  store: Store,
  sessionId: string,
  runtime: AgentRuntime,
  { channelId, modelId }: ModelBinding,
): Promise<void> {
  const session = await desktopAPI.composer.agent.updateModel(sessionId, channelId, modelId);
  const { agentChannelIds = [] } = store.get(appSettingsAtom);
  // Runtimes that need a chosen channel also keep a list without duplicates: ["a"] plus "b" gives
  // ["a", "b"], while choosing "a" again adds nothing.
  void store.set(updateAppSettingsAtom, {
    agentRuntime: runtime,
    agentChannelId: channelId,
    agentModelId: modelId,
    ...(AGENT_RUNTIMES[runtime].needsChosenChannel && {
      agentChannelIds: [...new Set([...agentChannelIds, channelId])],
    }),
  });
  showAgentSession(store, session);
}

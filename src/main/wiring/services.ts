/*
 * Joins the model channels with the account, although each needs the other: channels are created
 * first and reach the account through functions that run later, while the account is built from
 * the channels' store, http and device identity. Sessions come later still, so attachments look
 * them up through a late slot that connectSessions fills. When the account reports models, or a
 * merged backup brings in new channels, the agents' default channel is checked and replaced if it
 * cannot go on.
 */
import { join } from "node:path";
import { createDocumentReader } from "@riziro/documents";
import { rootPlaces } from "@riziro/storage/root";
import { createLate } from "@riziro/storage/work";
import { nextChannelForAgents, servesAgents, toldOfNextChannel } from "@riziro/shared/providers";
import { version } from "../../../package.json";
import { createAccount, type Account } from "../models/account";
import { createAttachments } from "../models/attachments";
import { stagedFilesDir } from "../outside/core/files/staged-files";
import { withoutChannelKeys, withoutTeamChannels } from "../application/backup/secrets";
import { createChannels } from "../models/channels";
import type { StoredChannel } from "../models/channels/store/stored-channel";
import type { Base } from "./base";

interface SessionFolders {
  realPathInReach(sessionId: string, path: string): string | undefined;
}

/** What Chat and agents both use: models, the network, attached files. */
export function wireServices(base: Base) {
  const { layout, secrets, desktop, catalogChanged, builtDirectory, addresses } = base;
  const channels = createChannels({
    account: {
      // These must stay functions: account is a const declared further down, and reading it while
      // createChannels runs would throw.
      isSignedIn: () => account.isSignedIn(),
      syncSoon: () => account.syncChannels(),
      routeOf: (...channel) => account.routeOf(...channel),
    },
    paths: layout,
    secrets,
    productVersion: version,
    openAddress: (address) => base.desktop.system.openExternal(address),
    channelsChanged: () => catalogChanged("channels"),
    keeperOfLogin: base.core.keeperOfLogin,
    coreHasData: base.core.hasData,
  });
  base.quit.flush.push({ label: "channelLogins", run: channels.settled });
  channels.registerHandlers(desktop.messages);
  // Lists the channels at the moment of the call, so channels that arrived after the wiring count
  // too.
  const modelsArrived = () => provideAgentModel(base, channels.store.list());
  const account: Account = createAccount({
    address: addresses.service,
    http: channels.http,
    layout,
    secrets,
    deviceIdentity: channels.deviceIdentity,
    keptElsewhere: base.core.accountKeeper,
    productVersion: version,
    channels: channels.store,
    changed: () => catalogChanged("account"),
    channelsChanged: () => catalogChanged("channels"),
    modelsArrived,
  });
  account.registerHandlers(desktop.messages);
  base.carried.documents.push({
    place: rootPlaces.channelsPath,
    packedAs: "config/channels.json",
    ownPart: withoutTeamChannels,
    withoutKeys: withoutChannelKeys,
    merge(packed) {
      const isNew = channels.store.merge(packed);
      if (isNew) {
        catalogChanged("channels");
        // Runs after the merge, so the choice of a default already sees the channels from the
        // backup.
        modelsArrived();
      }
      return isNew;
    },
  });
  const { models } = channels;
  const documents = createDocumentReader({ program: join(builtDirectory, "document-reader.js") });
  const sessions = createLate<SessionFolders>("attachments, sessions");
  const attachments = createAttachments({
    layout,
    copiesDir: stagedFilesDir(),
    documents,
    // The slot is read per call and not here, since connectSessions has not been called yet at
    // this point.
    sessionFileAt: (id, path) => sessions.get().realPathInReach(id, path),
  });
  return {
    channels,
    account,
    models,
    documents,
    attachments,
    /** Sessions keep attachments, which may lie in the folders of sessions. */
    connectSessions: sessions.connect,
  };
}

/** Whoever has no default channel for agents, or has lost it, gets one that can serve them. */
function provideAgentModel(
  { settings, desktop }: Pick<Base, "settings" | "desktop">,
  channels: readonly StoredChannel[],
): void {
  const { agentChannelIds = [], agentChannelId } = settings.get();
  const isThere = (id: string) => channels.some((channel) => channel.id === id);
  // A default that is gone from the list, or is there but cannot serve agents, does not go on.
  const goesOn = channels.some((channel) => channel.id === agentChannelId && servesAgents(channel));
  const next = goesOn ? undefined : nextChannelForAgents(channels, agentChannelIds);
  if (!next) return;
  try {
    settings.update({
      agentChannelIds: [...new Set([...agentChannelIds.filter(isThere), next.id])],
      agentChannelId: next.id,
      agentModelId: next.models.find(({ enabled }) => enabled)?.id,
    });
    console.info(`[渠道管理] 已自动配置 Agent 的默认渠道: ${next.name}`);
    // Somebody who never had a default is not disturbed; the message is for those whose earlier
    // choice was replaced.
    if (agentChannelId) {
      void desktop.dialogs.showMessage({ kind: "info", ...toldOfNextChannel(next) }).catch(() => {});
    }
  } catch (error) {
    console.warn("[渠道管理] 自动配置 Agent 的默认渠道失败:", error);
  }
}

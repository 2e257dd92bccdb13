import { SIGNS_IN_TO_CHANNELS } from "@riziro/shared/core";
import type { CoreResourceScope } from "@riziro/shared/core-target";
import type { Channel, DesktopApi } from "@riziro/shared/messages";
import { atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { coreChannelsAtom, desktopChannelsAtom, type ChannelListAtom } from "../../state/channels/channel-list";
import { currentTarget } from "../../state/core-target/core-rules";
import { coreNameAtom, coreTargetStateAtom } from "../../state/core-target/core-target-atoms";
import { followAgentAvailability, forgetForAgents } from "./agent-defaults";

/** Who keeps the channels that are shown and edited, and is asked about them. */
export interface ChannelHome {
  id: "desktop" | "core";
  /** "这台电脑", or the name of the Core. */
  name: string;
  listAtom: ChannelListAtom;
  /** People can sign in to a subscription for it. */
  keepsLogins: boolean;
  /** For what is said to no other Core. Absent for this desktop. */
  scope?(): Promise<CoreResourceScope>;
  create: DesktopApi["createChannel"];
  update: DesktopApi["updateChannel"];
  remove: DesktopApi["deleteChannel"];
  fetchModels: DesktopApi["fetchModels"];
  test: DesktopApi["testChannelDirect"];
  cancel: DesktopApi["cancelChannelRequest"];
  /** A channel begins or ceases to be usable for agents. */
  usabilityChanged(channel: Channel, isUsable: boolean): Promise<unknown>;
  removed(id: string): Promise<unknown>;
}

const ofDesktop: ChannelHome = {
  id: "desktop",
  name: "这台电脑",
  listAtom: desktopChannelsAtom,
  keepsLogins: true,
  create: (input) => desktopAPI.createChannel(input),
  update: (id, changes) => desktopAPI.updateChannel(id, changes),
  remove: (id) => desktopAPI.deleteChannel(id),
  fetchModels: (probe) => desktopAPI.fetchModels(probe),
  test: (probe) => desktopAPI.testChannelDirect(probe),
  cancel: (requestId) => desktopAPI.cancelChannelRequest(requestId),
  usabilityChanged: followAgentAvailability,
  removed: forgetForAgents,
};

/** A Core goes on with what it was asked; only nobody waits for it any more. */
const waiting = new Map<string, () => void>();
function untilCancelled<Answer>(requestId: string, answering: Promise<Answer>, cancelled: Answer): Promise<Answer> {
  const isCancelled = new Promise<Answer>((resolve) => waiting.set(requestId, () => resolve(cancelled)));
  return Promise.race([answering, isCancelled]).finally(() => waiting.delete(requestId));
}
const CANCELLED = { success: false, cancelled: true, message: "已取消" };

const ofCore: Omit<ChannelHome, "name" | "keepsLogins"> = {
  id: "core",
  listAtom: coreChannelsAtom,
  async scope() {
    const { currentId: targetId, generation } = await desktopAPI.listCoreTargets();
    return { targetId, generation };
  },
  create: (input) => desktopAPI.createCoreChannel(input),
  update: (id, changes) => desktopAPI.updateCoreChannel(id, changes),
  remove: (id) => desktopAPI.deleteCoreChannel(id),
  fetchModels: (probe) =>
    untilCancelled(probe.requestId, desktopAPI.fetchCoreChannelModels(probe), { ...CANCELLED, models: [] }),
  test: (probe) => untilCancelled(probe.requestId, desktopAPI.testCoreChannel(probe), CANCELLED),
  cancel: async (requestId) => waiting.get(requestId)?.(),
  // With which model its agents begin is its own affair.
  usabilityChanged: async () => {},
  removed: async () => {},
};

/** The person looks at this desktop's although the window works with a Core. */
const wantsDesktopAtom = atom(false);

export const channelHomeAtom = atom(
  (get): ChannelHome => {
    const name = get(coreNameAtom);
    if (name === undefined || get(wantsDesktopAtom)) return ofDesktop;
    const { capabilities = [] } = currentTarget(get(coreTargetStateAtom)) ?? {};
    return { ...ofCore, name, keepsLogins: capabilities.includes(SIGNS_IN_TO_CHANNELS) };
  },
  (_, set, id: ChannelHome["id"]) => set(wantsDesktopAtom, id === "desktop"),
);

/** This desktop and the Core, where there is a choice. */
export const channelHomesAtom = atom((get) => {
  const name = get(coreNameAtom);
  return name === undefined
    ? null
    : [
        { value: "core" as const, label: name },
        { value: "desktop" as const, label: ofDesktop.name },
      ];
});

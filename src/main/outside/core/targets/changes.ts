/** What the person changes about the Cores that they know, also while windows work with them. */
import type { CoreTarget } from "@riziro/shared/core-target";
import type { CoreEndpointInput } from "@riziro/shared/messages";
import type { Addresses, NewCore, PairedCore } from "./addresses";
import type { Descriptions } from "./descriptions";
import type { Forward } from "./forwards";
import { checkedName, type KnownCores } from "./known-cores";
import type { Links } from "./links";
import { labelOfForward, selectedEndpoint, type StoredEndpoint } from "./stored-targets";

/** A Core to which a port of this machine leads. */
export interface ForwardedCore extends Forward {
  name: string;
  environmentId: string;
  token: string;
  /**
   * The Core that has to answer behind the port. It decides whether a known target is extended or
   * a new one added.
   */
  coreId: string;
}

interface ChangePorts {
  known: KnownCores;
  addresses: Addresses;
  links: Links;
  descriptions: Descriptions;
  /** By a window, or by who works with it without one. */
  isUsed(targetId: string): boolean;
  /**
   * Narrower than isUsed, which also covers work without a window. Only a chosen target cannot be
   * removed.
   */
  isChosen(targetId: string): boolean;
  /** The person no longer wants it on this desktop. */
  removed(targetId: string): void;
  changed(): void;
}

export function createChanges({ known, addresses, links, descriptions, ...ports }: ChangePorts) {
  const { isUsed, changed } = ports;
  /** When it does not lead there, all stays as it was. */
  async function changeWay(targetId: string, endpoint: StoredEndpoint): Promise<void> {
    // Awaited first: if the new way fails, the rejection skips noteReached and `changed`, and
    // reaches the caller.
    await links.changeWay(targetId, known.wayThrough(endpoint));
    const identity = links.get(targetId)?.connection.identity;
    if (identity) known.noteReached(targetId, endpoint, identity);
    changed();
  }

  return {
    // Only stores the Core; no connection is opened here.
    async add(core: NewCore): Promise<CoreTarget> {
      const target = await addresses.add(core);
      changed();
      return descriptions.core(target);
    },
    async savePaired(core: PairedCore): Promise<CoreTarget> {
      const target = await addresses.savePaired(core);
      // The Core may have refused this desktop until now.
      if (isUsed(target.id)) links.connect(target.id).catch(() => {});
      changed();
      return descriptions.core(target);
    },
    /** Returns the target by which it is known from now on. */
    async saveForwarded({ coreId, ...core }: ForwardedCore): Promise<string> {
      const target = known.list().find((each) => each.coreId === coreId);
      const label = labelOfForward(core.environmentId);
      // Not known yet, so it is added like any other Core, but the probe expects this coreId.
      if (!target) return (await addresses.add({ ...core, label, expectedCoreId: coreId })).id;
      const { id, endpoints } = target;
      // Matched by environment and not by address, since the port has another number each time.
      // The endpoint found is edited in place and keeps its id, so reconnecting does not pile up
      // endpoints.
      const before = endpoints.find(({ environmentId }) => environmentId === core.environmentId);
      const { baseUrl, token } = core;
      const input = { baseUrl, token, ...(before ? { endpointId: before.id } : { label }) };
      const endpoint = await addresses.save(id, input, core.environmentId);
      // Selected even when nobody uses the target yet, so that a connection made afterwards starts
      // from this port. A target in use must also move its live connection, which changeWay does.
      known.changeTarget(id, (current) => void (current.selectedEndpointId = endpoint.id));
      if (isUsed(id)) await changeWay(id, endpoint);
      return id;
    },
    // An undefined field stays as it is, so either can be changed alone.
    update(id: string, { name, lendsDesktop }: { name?: string; lendsDesktop?: boolean }): void {
      known.changeTarget(id, (target) => {
        if (name !== undefined) target.name = checkedName(name);
        // Anything but a real true is stored as false, so a loosely typed value cannot lend the
        // desktop.
        if (lendsDesktop !== undefined) target.lendsDesktop = lendsDesktop === true;
      });
      changed();
    },
    // Refused before anything is touched. The target leaves the list first, and only then is the
    // owner told to drop what belonged to it.
    remove(id: string): void {
      if (ports.isChosen(id)) throw new Error("请先切回本机，再移除此连接");
      known.remove(id);
      ports.removed(id);
      changed();
    },

    async saveEndpoint(targetId: string, input: CoreEndpointInput): Promise<void> {
      // Read before the save, to have the old address and token to compare with.
      const before = selectedEndpoint(known.find(targetId));
      const saved = await addresses.save(targetId, input);
      // A new label alone leaves both equal, so the connection is not disturbed. A new address or
      // token of the selected endpoint moves a target that is in use.
      const isOtherWay = saved.baseUrl !== before.baseUrl || saved.encryptedToken !== before.encryptedToken;
      if (saved.id === before.id && isOtherWay && isUsed(targetId)) await changeWay(targetId, saved);
      changed();
    },
    async selectEndpoint(targetId: string, endpointId: string): Promise<void> {
      const target = known.find(targetId);
      const endpoint = addresses.findEndpoint(target, endpointId);
      if (endpointId === target.selectedEndpointId) return;
      // Here the switch of the live connection is itself the test, and changeWay tells the
      // windows.
      if (isUsed(targetId)) return changeWay(targetId, endpoint);
      // Without a connection the address has to answer first; a failed test leaves the old
      // selection.
      await addresses.testEndpoint(targetId, endpointId);
      known.changeTarget(targetId, (current) => void (current.selectedEndpointId = endpointId));
      changed();
    },
    removeEndpoint(targetId: string, endpointId: string): void {
      // The selected address of a target that nobody uses may go; the selection then passes to
      // another one.
      const isInUse = isUsed(targetId) && known.find(targetId).selectedEndpointId === endpointId;
      if (isInUse) throw new Error("正在通过这个地址连接，请先换用其他地址");
      addresses.removeEndpoint(targetId, endpointId);
      changed();
    },
  };
}

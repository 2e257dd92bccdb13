import { messageOf } from "@riziro/shared";
import { normalizeCoreBaseUrl } from "@riziro/shared/core";
import { CoreClientError, type CoreWay } from "../connection";
import { GONE, type KnownCores } from "./known-cores";
import { selectedEndpoint, type StoredEndpoint, type StoredTarget } from "./stored-targets";

/** Trying again is of no use. */
export class NoWayThere extends Error {}

export interface WayPorts {
  known: KnownCores;
  /** Where a Core says that it can be reached in the local network. */
  discover(core: { coreId: string; pin: string }): Promise<readonly string[]>;
}

/** Opens the first way that leads to the Core: where it was last, its other addresses, then where it says that it is now. */
export async function openFirstWay(
  target: StoredTarget,
  { known, discover }: WayPorts,
  open: (way: CoreWay) => Promise<void>,
): Promise<StoredEndpoint> {
  const usual = selectedEndpoint(target);
  const selected = known.leads(usual) ? usual : target.endpoints.find(known.leads);
  if (!selected) throw new NoWayThere(GONE);
  const { bindingId } = selected;
  let failure: unknown;

  async function leadsThere(endpoint: StoredEndpoint): Promise<boolean> {
    try {
      await open(known.wayThrough(endpoint));
      return true;
    } catch (error) {
      const isRejected = endpoint.bindingId && error instanceof CoreClientError && error.status === 401;
      if (isRejected && endpoint.bindingId === bindingId) {
        throw new NoWayThere("Core 设备授权已被拒绝，请重新配对");
      }
      // What is wrong with the usual address says more than that of an old one.
      failure ??= error;
      return false;
    }
  }

  for (const endpoint of waysOf(target, selected).filter(known.leads)) if (await leadsThere(endpoint)) return endpoint;
  const { identityPin: pin } = selected;
  if (pin && !selected.tunnel) {
    const advertised = await discover({ coreId: target.coreId, pin }).catch((error: unknown) => {
      console.warn("[Core] 局域网查找失败:", messageOf(error));
      return [];
    });
    for (const baseUrl of advertised.map(normalizeCoreBaseUrl)) {
      if (target.endpoints.some((each) => each.baseUrl === baseUrl)) continue;
      const endpoint = { ...selected, id: crypto.randomUUID(), baseUrl };
      if (await leadsThere(endpoint)) return endpoint;
    }
  }
  throw failure;
}

/** Nothing stands in for a tunnel, and a pinned address only for one with the same key. */
function waysOf({ endpoints }: StoredTarget, selected: StoredEndpoint): readonly StoredEndpoint[] {
  if (selected.tunnel) return [selected];
  const isAlike = (other: StoredEndpoint) =>
    other !== selected && !other.tunnel && other.identityPin === selected.identityPin;
  return [selected, ...endpoints.filter(isAlike)];
}

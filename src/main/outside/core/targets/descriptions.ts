/** What pages are told of each target. */
import type { CoreTarget } from "@riziro/shared/core-target";
import { GONE, type KnownCores } from "./known-cores";
import type { CoreProgram } from "../local-core/program";
import type { Links } from "./links";
import { selectedEndpoint, type StoredTarget } from "./stored-targets";

type Remote = Extract<CoreTarget, { kind: "remote" }>;

export type Descriptions = ReturnType<typeof createDescriptions>;

export function createDescriptions(known: KnownCores, links: Links, program: Pick<CoreProgram, "isStarting">) {
  // Works for the local Core too, under the id "local". Without any link the defaults apply, and a
  // remote target then comes out as "error".
  function stateOf(targetId: string): Pick<Remote, "status" | "latencyMs"> {
    const { connection, latencyMs, attempts = 0, nextRetryAt, lastError } = links.get(targetId) ?? {};
    // An open connection comes first, so an earlier error or a planned retry is not reported
    // beside it.
    if (connection?.isOpen) return { status: "connected", ...(latencyMs !== undefined && { latencyMs }) };
    // Counts the attempt to come: after 2 attempts, pages are told 3. Without a planned retry
    // nothing is added.
    const retry = nextRetryAt && { reconnecting: true, reconnectAttempt: attempts + 1, nextRetryAt };
    // The one on this computer is there at once, or is being started.
    const isHiccup = targetId === "local" ? program.isStarting() : attempts === 0 && connection;
    return { status: isHiccup ? "connecting" : "error", ...retry, ...(lastError && { lastError }) };
  }

  return {
    /** `localCoreId` when a Core on this machine has this desktop's data. */
    desktop(localCoreId: string | undefined): CoreTarget {
      const about = { id: "local", name: "Desktop", kind: "local" } as const;
      // With no Core in charge there is no connection to judge, so the desktop is simply
      // connected.
      if (localCoreId === undefined) return { ...about, status: "connected", executionOwner: "legacy" };
      const capabilities = links.get("local")?.connection.capabilities;
      return {
        ...about,
        executionOwner: "core",
        coreId: localCoreId,
        ...(capabilities && { capabilities }),
        ...stateOf("local"),
      };
    },
    /** `isCurrent` in the window that asks. */
    core(target: StoredTarget, isCurrent = false): CoreTarget {
      // Whatever else is stored on the target passes to the pages through `details`, so a new
      // stored field shows up there as well. The endpoints are taken out and listed again with
      // three fields, which keeps their encrypted tokens and pins back.
      const { id, name, endpoints, selectedEndpointId, ...details } = target;
      const usual = selectedEndpoint(target);
      // The order matters: GONE comes last, so it replaces a lastError from stateOf.
      return {
        id,
        name,
        kind: "remote",
        selectedEndpointId,
        baseUrl: usual.baseUrl,
        ...details,
        endpoints: endpoints.map(({ id, label, baseUrl }) => ({ id, label, baseUrl })),
        ...(isCurrent ? stateOf(id) : { status: "disconnected" }),
        ...(isCurrent && !links.get(id) && !known.leads(usual) && { lastError: GONE }),
      };
    },
  };
}

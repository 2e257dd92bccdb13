import type { PairingAuditEntry, PairingAuditKind } from "@riziro/shared/messages";

const RECENT_MS = 10 * 60_000;
/** A refusal is written down twice: for its reason, and as such. */
const SAME_VISIT_MS = 1_000;

type RefusalKind = Exclude<PairingAuditKind, "pairing_consumed">;
const reasons: Readonly<Record<RefusalKind, string>> = {
  pairing_rejected: "它扫的配对码已经用过或过期，请用现在显示的码重新扫描。",
  rate_limited: "它试得太频繁，请一分钟后再扫码。",
  identity_rejected: "它找的是另一台电脑，请重新扫码配对。",
  authentication_rejected: "它没有有效的授权，请重新扫码配对。",
};

const isRefusal = (entry: PairingAuditEntry): entry is PairingAuditEntry & { kind: RefusalKind } =>
  entry.kind !== "pairing_consumed";

/** Why the last one that tried did not get in. Undefined when it did, or when that is long ago. */
export function lastRefusalIn(audit: readonly PairingAuditEntry[], now: number) {
  const last = audit.at(-1);
  if (!last || !isRefusal(last) || now - last.at > RECENT_MS) return undefined;
  const cause = audit
    .filter(isRefusal)
    .findLast(
      ({ kind, peerId, at }) =>
        peerId === last.peerId && last.at - at < SAME_VISIT_MS && kind !== "authentication_rejected",
    );
  return { at: last.at, reason: reasons[(cause ?? last).kind] };
}

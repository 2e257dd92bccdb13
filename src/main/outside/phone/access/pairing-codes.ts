/** The one code that lets a new phone in: it counts once and briefly. Beside it, who was turned away lately. */
import { createHash, randomBytes } from "node:crypto";
import { hashOfSecret, hasHash } from "@riziro/desktop/network";
import type { PairingAuditEntry, PairingAuditKind } from "@riziro/shared/messages";

const CODE_LIFE_MS = 120_000;
const MOST_ATTEMPTS = 5;
const ATTEMPTS_WINDOW_MS = 60_000;
const MOST_PEERS = 1024;
const MOST_AUDIT_ENTRIES = 200;

export function createPairingCodes() {
  const auditSalt = randomBytes(32);
  const audit: PairingAuditEntry[] = [];
  const attempts = new Map<string, { count: number; until: number }>();
  let revoked = 0;
  let active: { codeHash: string; expiresAt: number } | undefined;

  function record(kind: PairingAuditKind, peer: string): void {
    const peerId = createHash("sha256").update(auditSalt).update(peer).digest("hex").slice(0, 16);
    audit.push({ at: Date.now(), kind, peerId });
    if (audit.length > MOST_AUDIT_ENTRIES) audit.shift();
  }

  /** Whether the peer has tried too often by now. */
  function countAttempt(peer: string, now: number): boolean {
    for (const [other, { until }] of attempts) if (until <= now) attempts.delete(other);
    const attempt = attempts.get(peer) ?? { count: 0, until: now + ATTEMPTS_WINDOW_MS };
    if (attempt.count >= MOST_ATTEMPTS) return true;
    if (!attempts.has(peer) && attempts.size >= MOST_PEERS) attempts.delete(attempts.keys().next().value!);
    attempts.set(peer, { ...attempt, count: attempt.count + 1 });
    return false;
  }

  function revoke(): void {
    active = undefined;
    revoked += 1;
  }

  return {
    record,
    audit: (): PairingAuditEntry[] => audit.map((entry) => ({ ...entry })),
    /** Takes the place of the one before. */
    refresh(): { code: string; expiresAt: number } {
      const code = randomBytes(32).toString("hex");
      const expiresAt = Date.now() + CODE_LIFE_MS;
      active = { codeHash: hashOfSecret(code), expiresAt };
      return { code, expiresAt };
    },
    revoke,
    /** How often a code was used or made void that somebody may still be looking at. */
    revoked: () => revoked,
    /**
     * `peer` names the road too. All who come through a tunnel have one address: there, strangers who try in vain must not
     * keep out who has the right code, which nobody guesses. The code counts until `give` has succeeded.
     */
    consume<Given>(code: string, peer: string, isSharedAddress: boolean, give: () => Given): Given {
      const now = Date.now();
      const isTooMuch = countAttempt(peer, now);
      const isRight = active !== undefined && active.expiresAt > now && hasHash(code, active.codeHash);
      if (isTooMuch && !(isSharedAddress && isRight)) {
        record("rate_limited", peer);
        throw new Error("配对尝试过多，请稍后重试");
      }
      if (!isRight) {
        record("pairing_rejected", peer);
        throw new Error("配对码无效或已过期");
      }
      const given = give();
      revoke();
      record("pairing_consumed", peer);
      return given;
    },
  };
}

/*
 * Checks which sentence lastRefusalIn picks from a log ordered oldest first, and when it picks
 * none. The log's last entry decides the visit, and an earlier entry supplies the reason if it is
 * another kind of refusal by the same peer less than a second before.
 */
import type { PairingAuditKind } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { lastRefusalIn } from "./last-refusal";

const entry = (kind: PairingAuditKind, at: number, peerId = "a") => ({ kind, at, peerId });

test.each([
  ["an old code", [entry("pairing_rejected", 5_000), entry("authentication_rejected", 5_001)], /用过或过期/],
  ["a right that was revoked", [entry("authentication_rejected", 5_000)], /没有有效的授权/],
  [
    "another visitor's reason",
    [entry("rate_limited", 5_000, "b"), entry("authentication_rejected", 5_001)],
    /没有有效的授权/,
  ],
  [
    "a right that was gone right after the pairing",
    [entry("pairing_consumed", 5_000), entry("authentication_rejected", 5_500)],
    /没有有效的授权/,
  ],
])("%s is told", (_, audit, reason) => {
  // The time is that of the last entry even when the reason comes from an earlier one: 5,001 for
  // the old code.
  expect(lastRefusalIn(audit, 6_000)).toEqual({ at: audit.at(-1)!.at, reason: expect.stringMatching(reason) });
});

test("who got in, and what is long ago, is no refusal", () => {
  const refused = entry("authentication_rejected", 5_000);
  expect(lastRefusalIn([refused, entry("pairing_consumed", 6_000)], 7_000)).toBeUndefined();
  // 3,600,000 - 5,000 is 3,595,000 ms, well over the limit of 600,000.
  expect(lastRefusalIn([refused], 3_600_000)).toBeUndefined();
});

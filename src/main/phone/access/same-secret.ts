import { createHash, timingSafeEqual } from "node:crypto";

export const hashOf = (secret: string): string => createHash("sha256").update(secret).digest("hex");

/** Takes equally long for every wrong secret, whatever its length. */
export const isSameSecret = (given: string, secret: string): boolean => hasHash(given, hashOf(secret));

export const hasHash = (given: string, hash: string): boolean =>
  timingSafeEqual(Buffer.from(hashOf(given), "hex"), Buffer.from(hash, "hex"));

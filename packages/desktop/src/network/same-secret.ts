/** Whether somebody has shown the right secret. It takes equally long for every wrong one, whatever its length. */
import { createHash, timingSafeEqual } from "node:crypto";

export const isSameSecret = (given: string, secret: string): boolean => hasHash(given, hashOfSecret(secret));

/** For one of which only this is kept. */
export const hashOfSecret = (secret: string): string => createHash("sha256").update(secret).digest("hex");

export const hasHash = (given: string, hash: string): boolean =>
  timingSafeEqual(Buffer.from(hashOfSecret(given), "hex"), Buffer.from(hash, "hex"));

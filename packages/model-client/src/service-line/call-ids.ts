/**
 * The ids of tool calls. Every service makes them in its own way, and refuses a conversation with those of some others.
 */
import { createHash, randomUUID } from "node:crypto";

/** Nobody takes fewer, and everybody takes these. */
const LENGTH = 9;

/**
 * An id that all services take: always the same for the same given one, so that what they have kept of a conversation
 * stays valid.
 */
export const plainCallId = (given: string = randomUUID()): string =>
  BigInt(`0x${createHash("sha256").update(given).digest("hex")}`)
    .toString(36)
    .slice(-LENGTH);

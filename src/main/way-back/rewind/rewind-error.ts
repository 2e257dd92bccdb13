/*
 * Pairs a failure's message with a typed code that callers can branch on.
 */
import type { RewindErrorCode } from "@riziro/shared/messages";

export class RewindError extends Error {
  constructor(
    readonly code: RewindErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
    this.name = "RewindError";
  }
}

import { TEXT_TOO_LONG } from "@riziro/shared/failures";

/** Why an agent gets no look at a file, in words for the model. */
export class InspectionError extends Error {
  constructor(
    readonly code: string,
    message: string,
    /** The same request may succeed later. */
    readonly retryable = false,
  ) {
    super(message);
    this.name = "InspectionError";
  }

  static from(error: unknown): InspectionError {
    if (error instanceof InspectionError) return error;
    const message = error instanceof Error && error.message ? error.message : "预览失败";
    return message === TEXT_TOO_LONG
      ? new InspectionError("render_budget_exceeded", message)
      : new InspectionError("renderer_failed", message, true);
  }
}

/**
 * Gives preset failures one error class with a fixed code beside the message, so that callers can
 * tell them apart without reading the text.
 */
type PresetErrorCode =
  | "PRESET_UNKNOWN_REFERENCE"
  | "PRESET_WORKSPACE_REQUIRED"
  | "PRESET_SCOPE_MISMATCH"
  | "PRESET_INVALID_BASE"
  | "PRESET_NOT_FOUND"
  | "PRESET_CONCURRENT_UPDATE"
  | "PRESET_READ_ONLY"
  | "PRESET_WRITE_FAILED"
  | "PRESET_DELETE_BLOCKED";

export class PresetResolutionError extends Error {
  constructor(
    readonly code: PresetErrorCode,
    message: string,
    readonly details?: unknown,
  ) {
    super(message);
    this.name = "PresetResolutionError";
  }
}

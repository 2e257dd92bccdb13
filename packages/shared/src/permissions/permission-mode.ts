/** "auto" asks before anything that does more than read, "bypassPermissions" never asks, "plan" only reads. */
export type PermissionMode = "auto" | "bypassPermissions" | "plan";

/** For sessions, presets and runs that name none. */
export const DEFAULT_PERMISSION_MODE: PermissionMode = "bypassPermissions";

/** From the strictest on. */
export const PERMISSION_MODES: readonly PermissionMode[] = ["plan", "auto", "bypassPermissions"];

/** A side that is absent imposes nothing. */
export function stricterPermissionMode(first: PermissionMode, second?: PermissionMode): PermissionMode;
export function stricterPermissionMode(first?: PermissionMode, second?: PermissionMode): PermissionMode | undefined;
export function stricterPermissionMode(first?: PermissionMode, second?: PermissionMode): PermissionMode | undefined {
  return PERMISSION_MODES.find((mode) => mode === first || mode === second);
}

/** "auto" asks before anything that does more than read, "bypassPermissions" never asks, "plan" only reads. */
export type PermissionMode = "auto" | "bypassPermissions" | "plan";

/** Where neither a person nor a preset has chosen. */
export const DEFAULT_PERMISSION_MODE: PermissionMode = "bypassPermissions";

const strictestFirst: readonly PermissionMode[] = ["plan", "auto", "bypassPermissions"];

/** Who names no mode asks for nothing. */
export function stricterPermissionMode(...modes: (PermissionMode | null | undefined)[]): PermissionMode | undefined {
  return strictestFirst.find((mode) => modes.includes(mode));
}

/**
 * What a run asks of the preset's policy. A mode that the user chose takes the place of the preset's; one that the
 * session only got from somewhere limits it.
 */
export function resolveRunPermissionMode(
  session: { permissionMode?: PermissionMode; permissionModeSource?: string },
  override?: PermissionMode,
): { userPermissionMode?: PermissionMode; permissionMode?: PermissionMode } {
  return session.permissionModeSource === "user"
    ? { userPermissionMode: session.permissionMode, permissionMode: override }
    : { permissionMode: stricterPermissionMode(session.permissionMode, override) };
}

/** A mode that nobody knows, from a stored record or another version, asks. */
export function knownPermissionMode(mode: unknown): PermissionMode {
  return strictestFirst.find((known) => known === mode) ?? "auto";
}

/** The strictest first: "plan" only reads, "auto" asks before anything that does more, "bypassPermissions" never asks. */
export const PERMISSION_MODES = ["plan", "auto", "bypassPermissions"] as const;
export type PermissionMode = (typeof PERMISSION_MODES)[number];

/** Where neither a person nor a preset has chosen. */
export const DEFAULT_PERMISSION_MODE: PermissionMode = "bypassPermissions";

export const PERMISSION_MODE_LABELS: Readonly<Record<PermissionMode, string>> = {
  plan: "计划",
  auto: "自动审批",
  bypassPermissions: "完全自动",
};

/** Who names no mode asks for nothing. */
export function stricterPermissionMode(...modes: (PermissionMode | null | undefined)[]): PermissionMode | undefined {
  return PERMISSION_MODES.find((mode) => modes.includes(mode));
}

/** What a session in the second mode takes over from one in the first: it may become stricter by it, and never looser. */
export function stricterChoice(wanted: PermissionMode | undefined, mode: PermissionMode | undefined) {
  const isStricter = wanted && wanted !== mode && stricterPermissionMode(wanted, mode) === wanted;
  return isStricter ? { permissionMode: wanted, permissionModeSource: "user" } : undefined;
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
  return PERMISSION_MODES.find((known) => known === mode) ?? "auto";
}

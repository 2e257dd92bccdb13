/**
 * Describes a skin, and how installing, replacing or deleting one ended, with a skin attached
 * where there is one to show.
 */
export interface SkinInfo {
  id: string;
  name: string;
  tone: "dark" | "light";
  contractVersion?: number;
  version?: string;
  author?: string;
  description?: string;
  titlebar?: { color: string; symbolColor: string };
  builtin: boolean;
  previewScale?: number;
  previewPosition?: string;
  tooltip?: string;
}

export interface SkinInstallResult {
  /**
   * Checking this does not narrow `status` or `skin`: the type leaves them independent.
   */
  ok: boolean;
  status: "installed" | "replaced" | "deleted" | "conflict" | "error";
  /** For a conflict the skin that is here already. */
  skin?: SkinInfo;
  message: string;
}

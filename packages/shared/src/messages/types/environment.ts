/** Which programs this machine has for agents. */
export interface RuntimeStatus {
  node: RuntimeToolStatus;
  bun: RuntimeToolStatus & { source?: "system" | "vendor" | null };
  git: RuntimeToolStatus;
  /** Only on Windows. */
  shell?: WindowsShellStatus;
  envLoaded: boolean;
  initializedAt: number;
}

/**
 * Every field is present: null, not absence, marks what is unknown. The type doesn't tie
 * `available` to the others, so check `path` and `version` for null even when it is true.
 */
export interface RuntimeToolStatus {
  available: boolean;
  version: string | null;
  path: string | null;
  error: string | null;
}

export interface WindowsShellStatus {
  gitBash: RuntimeToolStatus;
  wsl: {
    available: boolean;
    version: 1 | 2 | null;
    defaultDistro: string | null;
    distros: string[];
    error: string | null;
  };
  recommended: "git-bash" | "wsl" | null;
}

/**
 * Unlike in RuntimeToolStatus, a version that isn't known is left out here and not null.
 */
export interface EnvironmentCheckResult {
  nodejs: {
    installed: boolean;
    version?: string;
    meetsMinimum: boolean;
    meetsRecommended: boolean;
    downloadUrl: string;
  };
  git: { installed: boolean; version?: string; meetsRequirement: boolean; downloadUrl: string };
  platform: string;
  hasIssues: boolean;
  checkedAt: number;
}

export interface InstallerManifest {
  installers: InstallerEntry[];
}

export interface InstallerEntry {
  id: string;
  platform: string;
  arch: string;
  version: string;
  filename: string;
  downloadUrl: string;
  fallbackUrl?: string;
  sha256: string;
  sizeBytes?: number;
}

/**
 * `id` and `arch` also make up the key of InstallerProgress: "git" and "x64" give "git:x64".
 * `platform` is not part of it, so requests that differ only there share one key.
 */
export interface InstallerDownloadRequest {
  id: string;
  arch: string;
  platform?: string;
}

export interface InstallerProgress {
  /** "<id>:<arch>" */
  key: string;
  downloaded: number;
  /**
   * May be 0 as far as the type goes, so check before dividing: 50 of 200 is 25 percent.
   */
  total: number;
  /** Bytes per second. */
  speed: number;
}

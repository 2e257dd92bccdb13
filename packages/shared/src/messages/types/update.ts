export type UpdateStatus =
  | { status: "checking" | "not-available" | "disabled" }
  | { status: "available"; version: string; releaseNotes?: string; manualUrl?: string }
  | {
      status: "downloading";
      version: string;
      progress: { percent: number; transferred: number; total: number; bytesPerSecond: number };
    }
  | { status: "downloaded"; version: string }
  | { status: "error"; error: string };

export interface ChangelogEntry {
  version: string;
  date: string;
  notes: unknown;
}

/** A published release, with the field names of the release list. */
export interface PublishedRelease {
  tag_name: string;
  body: string;
  html_url: string;
  draft: boolean;
  prerelease: boolean;
}

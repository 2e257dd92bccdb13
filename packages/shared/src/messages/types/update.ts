export type UpdateStatus =
  /** Nobody has looked yet. */
  | { status: "unchecked" | "checking" }
  /** `left` is newer, and the person has gone back from it or knows that it failed. */
  | { status: "not-available"; left?: string }
  /** This build does not look for new versions. */
  | { status: "disabled" }
  | { status: "available"; version: string; releaseNotes?: string; manualUrl?: string }
  | {
      status: "downloading";
      version: string;
      releaseNotes?: string;
      progress: { percent: number; transferred: number; total: number; bytesPerSecond: number };
    }
  | { status: "downloaded"; version: string; releaseNotes?: string }
  /** The new version did not start, and the one before has taken its place again. */
  | { status: "taken-back"; version: string }
  /** With the version that could not be fetched. Without one, the look for it has failed. */
  | { status: "error"; error: string; version?: string };

export interface ChangelogEntry {
  version: string;
  date: string;
  notes: string;
}

/** A published release, with the field names of the release list. */
export interface PublishedRelease {
  tag_name: string;
  body: string;
  html_url: string;
  draft: boolean;
  prerelease: boolean;
}

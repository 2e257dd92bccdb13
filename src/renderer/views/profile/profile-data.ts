/*
 * Reads the global memory files behind the profile page and derives from their text what the page
 * shows. `loadProfileData` brings the raw contents; `fieldValues` then cuts the quick fields out
 * of them, and `summaryLineOf` works on that map. The derivations are pure, so the page can run
 * them again over text it has just changed.
 */
import { desktopAPI } from "../../lib/desktop-api";
import { globalMemoryFolder, type MemoryTopic } from "../memory";
import { readMarkdownSection } from "./documents/markdown-section";
import { quickFields } from "./quick-fields";

/**
 * `MEMORY.md` is left out, so a record of contents needs no entry for it.
 */
export type ProfileTopic = Exclude<MemoryTopic, "MEMORY.md">;
export type ProfileContents = Readonly<Record<ProfileTopic, string>>;

export interface ProfileData {
  contents: ProfileContents;
  /** Null as long as nothing has been written. */
  updatedAt: number | null;
}

/**
 * A file without content reads as an empty string, so the parsers get text in either case.
 */
const readTopic = async (path: ProfileTopic) => (await globalMemoryFolder.read(path)).content ?? "";

export async function loadProfileData(): Promise<ProfileData> {
  // Reading the summary makes the files on first use, so it comes before them.
  const { updatedAt } = await desktopAPI.getGlobalMemorySummary();
  // The five files are read side by side; if one read rejects, the whole load does, and no
  // half-filled profile comes out.
  const [profile, preferences, inferences, devices, servers] = await Promise.all([
    readTopic("user-profile.md"),
    readTopic("preferences.md"),
    readTopic("inferences.md"),
    readTopic("devices.md"),
    readTopic("servers.md"),
  ]);
  return {
    updatedAt: updatedAt || null,
    contents: {
      "user-profile.md": profile,
      "preferences.md": preferences,
      "inferences.md": inferences,
      "devices.md": devices,
      "servers.md": servers,
    },
  };
}

export const fieldValues = (contents: ProfileContents): ReadonlyMap<string, string> =>
  new Map(quickFields.map(({ key, label, file }) => [key, readMarkdownSection(contents[file], label)]));

/** The person in one line: what they do, and where. */
export const summaryLineOf = (values: ReadonlyMap<string, string>): string =>
  [values.get("role"), values.get("location")].filter(Boolean).join(" · ");

/**
 * Counts list lines that start with the mark, indented or not. "- [推断] a" counts, "* [推断] a"
 * doesn't; no match gives null, hence the 0.
 */
export const countInferences = (text: string): number => text.match(/^\s*-\s+\[推断\]/gm)?.length ?? 0;

/** Of all workspaces together. */
export async function loadDailyTotals() {
  // One list of days per workspace, flattened without adding up, so a day may occur once for each
  // workspace.
  const workspaces = await desktopAPI.listAgentWorkspaces();
  return (await Promise.all(workspaces.map(({ id }) => desktopAPI.getWorkspaceHeatmapDaily(id)))).flat();
}

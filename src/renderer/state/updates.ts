import type { UpdateStatus } from "@riziro/shared/messages";
import { atom } from "jotai";
import { desktopAPI } from "../lib/desktop-api";
import { followHost } from "../lib/follow-host";

/** How far the host is with a newer version. */
export const updateStatusAtom = atom<UpdateStatus>({ status: "unchecked" });

/** Whether this build looks for newer ones. */
export const updateSupportedAtom = atom((get) => get(updateStatusAtom).status !== "disabled");

/** There is a newer version, wherever it is by now. */
export const updateAvailableAtom = atom((get) =>
  ["available", "downloading", "downloaded"].includes(get(updateStatusAtom).status),
);

export const followUpdates = (take: (status: UpdateStatus) => void) =>
  followHost<UpdateStatus>({
    name: "更新",
    load: desktopAPI.updater.getStatus,
    subscribe: desktopAPI.updater.onStatusChanged,
    take,
  });

/** The notes that came with this program: they can be read offline. */
export async function builtinNotesOf(version: string): Promise<string | undefined> {
  const releases = await desktopAPI.updater.getChangelog();
  return releases.find((release) => release.version === version)?.notes || undefined;
}

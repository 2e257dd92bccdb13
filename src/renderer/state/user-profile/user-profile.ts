import type { UserProfile } from "@riziro/shared/messages";
import { atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { followHost } from "../../lib/follow-host";
import { onCatalogChanged } from "../catalog-changes";
import type { Store } from "../core-target/core-target-atoms";

/** Both are empty until the person has chosen them. */
export const userProfileAtom = atom<UserProfile>({ userName: "", avatar: "" });

/** Without a picture a person is shown by the first character of their name. */
export const userAvatarAtom = atom((get) => {
  const { userName, avatar } = get(userProfileAtom);
  return avatar || (Array.from(userName)[0] ?? "").toUpperCase();
});

/** Saves it and shows it in this window; the others follow. Fails with the host's words. */
export const updateUserProfileAtom = atom(null, async (_, set, changes: Partial<UserProfile>) =>
  set(userProfileAtom, await desktopAPI.updateUserProfile(changes)),
);

export function followUserProfile(store: Store): () => void {
  return followHost<UserProfile>({
    name: "用户档案",
    load: desktopAPI.getUserProfile,
    subscribe: (_, reload) => onCatalogChanged("user-profile", reload),
    take(profile) {
      store.set(userProfileAtom, profile);
      // The next window has its title before it hears of the host. A picture would be too large for this place.
      localStorage.setItem("riziro-user-profile", JSON.stringify({ userName: profile.userName }));
    },
  });
}

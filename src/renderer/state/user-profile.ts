import type { UserProfile } from "@riziro/shared/messages";
import { atom } from "jotai";
import { desktopAPI } from "../lib/desktop-api";
import { failureText } from "../lib/failure-text";
import { followHost } from "../lib/follow-host";
import { onCatalogChanged } from "./catalog-changes";
import type { Store } from "./core-target/core-target-atoms";
import { followOwner } from "./core-target/follow-owner";

const unnamed: UserProfile = { userName: "", avatar: "" };
/** Name and picture are empty until the person has chosen them. */
export const userProfileAtom = atom(unnamed);
/** Also when it cannot be read. */
export const isUserProfileReadAtom = atom(false);

/** A Core guards it, and wants a password. */
export const isProfileLockedAtom = atom(false);

/** Without a picture a person is shown by the first character of their name. */
export const userAvatarAtom = atom((get) => {
  const { userName, avatar } = get(userProfileAtom);
  return avatar || (Array.from(userName)[0] ?? "").toUpperCase();
});

/** Saves it and shows it in this window; the others follow. Fails with the host's words. */
export const updateUserProfileAtom = atom(null, async (_, set, changes: Partial<UserProfile>) =>
  set(userProfileAtom, await desktopAPI.updateUserProfile(changes)),
);

export const unlockUserProfileAtom = atom(null, async (_, set, password: string) => {
  set(userProfileAtom, await desktopAPI.unlockUserProfile(password));
  set(isProfileLockedAtom, false);
});

export const followUserProfile = (store: Store): (() => void) =>
  followOwner(
    store,
    () => follow(store),
    () => {
      store.set(userProfileAtom, unnamed);
      store.set(isUserProfileReadAtom, false);
      store.set(isProfileLockedAtom, false);
    },
  );

function follow(store: Store): () => void {
  return followHost<UserProfile>({
    name: "用户档案",
    load: desktopAPI.getUserProfile,
    subscribe: (_, reload) => onCatalogChanged("user-profile", reload),
    failed(error) {
      store.set(isUserProfileReadAtom, true);
      const reason = failureText(error);
      if (/PROFILE_ACCESS_(REQUIRED|DENIED|LOCKED)/.test(reason)) store.set(isProfileLockedAtom, true);
      else console.error("[用户档案] 加载失败:", reason);
    },
    take(profile) {
      store.set(userProfileAtom, profile);
      store.set(isUserProfileReadAtom, true);
      store.set(isProfileLockedAtom, false);
      // The next window has its title before it hears of the host. A picture would be too large for this place.
      localStorage.setItem("riziro-user-profile", JSON.stringify({ userName: profile.userName }));
    },
  });
}

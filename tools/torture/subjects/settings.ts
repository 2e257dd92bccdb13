/*
 * Changes a few preferences in the settings store and reads them back. A step has the same shape
 * as the state and is merged into it, so preferences are replaced but not cleared. The token takes
 * a path of its own: it is written with the other settings but read through a separate call.
 */
import { layoutOf } from "@riziro/storage/root";
import { createSecretBox } from "@riziro/storage/secrets";
import { createSettingsStore } from "@riziro/storage/settings";
import type { Subject } from "../subject";
import { freshName, foundName, fullTextOf } from "../texts";

interface Preferences {
  homePage?: string;
  archiveAfterDays?: number;
  /** A secret. */
  token?: string;
}

export const settings: Subject<Preferences, Preferences> = {
  name: "settings",
  empty: {},
  // The state plays no part, since each change fits at any time. The days run from 1 to 99: a 0
  // would be dropped by the truth checks in perform and read.
  propose: (_, random) =>
    random.pick<Preferences>([
      { homePage: freshName("home", random) },
      { archiveAfterDays: 1 + random.below(99) },
      { token: freshName("token", random), homePage: freshName("home", random) },
    ]),
  outcomes: (state, step) => ({ done: { ...state, ...step } }),

  open(root) {
    const { settingsPath, installationSecretPath } = layoutOf(root);
    // The storage reports itself as unavailable, and these throw if it is used all the same. The
    // secret box has the installation secret path to work with.
    const none = () => {
      throw new Error("no keychain");
    };
    const secureStorage = { isAvailable: () => false, encrypt: none, decrypt: none };
    const secrets = createSecretBox({ secureStorage, installationSecretPath });
    const store = createSettingsStore({ path: settingsPath, secrets });
    return {
      perform: ({ homePage, token, archiveAfterDays }) =>
        store.update({
          ...(homePage && { browserHomeUrl: fullTextOf(homePage) }),
          ...(archiveAfterDays && { archiveAfterDays }),
          ...(token && { voiceDictation: { accessToken: token } }),
        }),
      read() {
        const { browserHomeUrl, archiveAfterDays } = store.get();
        // The token goes in and comes out as its bare name, while the home page is stored as a
        // full text and needs foundName.
        const token = store.voiceDictationToken();
        return {
          ...(browserHomeUrl && { homePage: foundName(browserHomeUrl) }),
          ...(archiveAfterDays && { archiveAfterDays }),
          ...(token && { token }),
        };
      },
    };
  },
};

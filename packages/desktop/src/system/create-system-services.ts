import { UnavailableError, type Ability, type Clipboard, type Dialogs, type SystemServices } from "../runtime";
import { externalAddress } from "./external-address";
import { createLinux } from "./linux";
import { createMacos } from "./macos";
import type { Platform } from "./platform";
import { createSecureStorage, type SystemSecureStorage } from "./secure-storage";
import { createWindows } from "./windows";

/** What a desktop offers besides windows. */
export interface SystemParts {
  readonly dialogs: Dialogs;
  readonly clipboard: Clipboard;
  readonly secureStorage: SystemSecureStorage;
  readonly system: SystemServices;
  /** Knows dialogs, clipboard, secure storage, start at login and badge; undefined for every other ability. */
  whyUnavailable(ability: Ability): string | undefined;
}

const whyNoBadge = "任务栏中的图标属于浏览器，无法显示角标。";

/** Nothing runs yet: programs are looked for, and the keychain asked, when they are first needed. */
export function createSystemServices(options: {
  /** The program with its arguments that starts this installation. */
  startCommand: readonly string[];
}): SystemParts {
  const platform = createPlatform();
  const secureStorage = createSecureStorage(platform.keychain);
  const { loginItem } = platform;
  return {
    dialogs: platform.dialogs,
    clipboard: platform.clipboard,
    secureStorage,
    system: {
      openExternal: async (address) => platform.openAddress(externalAddress(address)),
      openPath: platform.openPath,
      showInFolder: platform.showInFolder,
      moveToTrash: platform.moveToTrash,
      defaultApplicationFor: platform.defaultApplicationFor,
      programsHolding: platform.programsHolding,
      opensAtLogin: loginItem.isSet,
      setOpensAtLogin: (enabled) => (enabled ? loginItem.set(options.startCommand) : loginItem.clear()),
      async showBadge() {
        throw new UnavailableError("badge", whyNoBadge);
      },
    },
    whyUnavailable(ability) {
      if (ability === "badge") return whyNoBadge;
      return ability === "secure-storage" ? secureStorage.whyUnavailable() : platform.whyUnavailable(ability);
    },
  };
}

function createPlatform(): Platform {
  if (process.platform === "darwin") return createMacos();
  if (process.platform === "win32") return createWindows();
  return createLinux();
}

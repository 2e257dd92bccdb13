/*
 * Chooses the implementation for the operating system that the process runs on and joins it with
 * what is shared by all of them: the keychain wrapper, the address check, the file endings and the
 * editor list. A platform may lack some optional methods. `whyUnavailable` turns such a gap into a
 * sentence for the person, and methods that need the ability reject with an `UnavailableError`
 * carrying it, so callers can ask beforehand or call and handle the rejection.
 */
import {
  UnavailableError,
  type Ability,
  type Clipboard,
  type Dialogs,
  type Presence,
  type SystemServices,
} from "../runtime";
import { installedEditors, openInEditor } from "./editors";
import { externalAddress } from "./external-address";
import { withFileEndings } from "./file-endings";
import { createLinux } from "./linux";
import { createMacos } from "./macos";
import type { OperatingSystem } from "./operating-system";
import { createSecureStorage, type SystemSecureStorage } from "./secure-storage";
import { createWindows } from "./windows";

/** What a desktop offers besides windows. */
interface SystemParts {
  readonly dialogs: Dialogs;
  readonly clipboard: Clipboard;
  readonly secureStorage: SystemSecureStorage;
  readonly system: SystemServices;
  readonly presence: Omit<Presence, "onPower" | "onTimeZone" | "keepAwake">;
  /** Another window of ours is on the screen. */
  windowOpened(): void;
  /** Undefined for abilities that other parts of the runtime know. */
  whyUnavailable(ability: Ability): string | undefined;
}

/** Where a system has no way of ours to one of these. */
const whyNo = {
  "link-scheme": "macOS 只把链接交给打包安装的应用。",
  badge: "任务栏中的图标属于浏览器，无法显示角标。",
  tray: "这个系统的托盘只接受打包安装的应用。",
  "global-shortcuts": "这个系统的全局快捷键只接受打包安装的应用。",
};

/** Nothing runs yet: programs are looked for, and the keychain asked, when they are first needed. */
export function createSystemServices(options: {
  /** The program with its arguments that starts this installation. */
  startCommand: readonly string[];
}): SystemParts {
  const platform = createPlatform();
  const secureStorage = createSecureStorage(platform.keychain);
  const { loginItem } = platform;

  // A missing platform method is looked at first, so the platform is asked for its own reason only
  // when the method exists. Without `showBadge`, "badge" gives the fixed sentence; with it, the
  // platform may still name an obstacle, or return undefined when there is none.
  function whyUnavailable(ability: Ability): string | undefined {
    if (ability === "link-scheme" && !platform.installLauncher) return whyNo[ability];
    if (ability === "badge" && !platform.showBadge) return whyNo[ability];
    if (ability === "tray" && !platform.showTray) return whyNo[ability];
    if (ability === "global-shortcuts" && !platform.registerShortcut) return whyNo[ability];
    return ability === "secure-storage" ? secureStorage.whyUnavailable() : platform.whyUnavailable(ability);
  }

  return {
    dialogs: withFileEndings(platform.dialogs),
    clipboard: platform.clipboard,
    secureStorage,
    system: {
      // Being async, this turns a throw from `externalAddress` into a rejection. A `file:` address
      // therefore rejects before the platform sees anything, and what passes arrives in its normal
      // form.
      openExternal: async (address) => platform.openAddress(externalAddress(address)),
      openPath: platform.openPath,
      installedEditors,
      openInEditor,
      showInFolder: platform.showInFolder,
      moveToTrash: platform.moveToTrash,
      defaultApplicationFor: platform.defaultApplicationFor,
      programsHolding: platform.programsHolding,
      // Does nothing on a platform without this method.
      followDisksOf: (...asked) => void platform.followDisksOf?.(...asked),
      opensAtLogin: loginItem.isSet,
      setOpensAtLogin: (enabled) => (enabled ? loginItem.set(options.startCommand) : loginItem.clear()),
      async installLauncher() {
        if (!platform.installLauncher) throw new UnavailableError("link-scheme", whyNo["link-scheme"]);
        await platform.installLauncher(options.startCommand);
      },
      async pasteText(text) {
        // `whyNo` has no entry for pasting, so the reason can come from the platform alone. It is
        // asked anew at each call.
        const why = whyUnavailable("paste-text");
        if (why) throw new UnavailableError("paste-text", why);
        await platform.pasteText(text);
      },
      microphoneAccess: platform.microphoneAccess ?? (async () => "granted"),
      async showBadge(count) {
        const why = whyUnavailable("badge");
        // `why` is already set when the method is missing. The second test and the fallback text
        // are there for the type checker, which cannot see that link; the tray and the shortcuts
        // below do the same.
        if (why || !platform.showBadge) throw new UnavailableError("badge", why ?? whyNo.badge);
        await platform.showBadge(count);
      },
    },
    presence: {
      async showTray(options) {
        const why = whyUnavailable("tray");
        if (why || !platform.showTray) throw new UnavailableError("tray", why ?? whyNo.tray);
        return platform.showTray(options);
      },
      async registerShortcut(keys, run) {
        const why = whyUnavailable("global-shortcuts");
        if (why || !platform.registerShortcut)
          throw new UnavailableError("global-shortcuts", why ?? whyNo["global-shortcuts"]);
        return platform.registerShortcut(keys, run);
      },
    },
    windowOpened() {
      const claiming = platform.claimWindows?.(options.startCommand);
      // `claiming` is undefined where the platform has nothing to claim. A failure is only logged,
      // because the caller gets no promise and the rejection would otherwise go unhandled.
      claiming?.catch((error: unknown) => console.warn("[桌面] 任务栏没有认出 Riziro 的窗口:", error));
    },
    whyUnavailable,
  };
}

function createPlatform(): OperatingSystem {
  if (process.platform === "darwin") return createMacos();
  if (process.platform === "win32") return createWindows();
  // Any platform besides macOS and Windows is treated as Linux.
  return createLinux();
}

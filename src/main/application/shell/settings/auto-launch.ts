import type { SystemServices } from "@riziro/desktop";
import type { SettingsStore } from "@riziro/storage/settings";

export interface AutoLaunch {
  isOn(): Promise<boolean>;
  set(enabled: boolean): Promise<void>;
  /** At start: brings the setting and the system's own list of login programs together. */
  apply(): Promise<void>;
}

interface AutoLaunchPorts {
  system: Pick<SystemServices, "opensAtLogin" | "setOpensAtLogin">;
  settings: SettingsStore;
  isPackaged: boolean;
  platform: NodeJS.Platform;
}

/** Whether Riziro starts with the system. A development build leaves the entry of the installed one alone. */
export function createAutoLaunch({ system, settings, isPackaged, platform }: AutoLaunchPorts): AutoLaunch {
  return {
    isOn: async () => isPackaged && (await system.opensAtLogin()),
    async set(enabled) {
      if (!isPackaged) throw new Error("开发版本不能设置开机自启动");
      await system.setOpensAtLogin(enabled);
      settings.update({ autoLaunch: enabled });
      console.info(`[设置] 开机自启动: ${stateText(enabled)}`);
    },
    async apply() {
      if (!isPackaged) return;
      const isOn = await system.opensAtLogin();
      const isStored = settings.get().autoLaunch === true;
      // On macOS people switch login programs in the system's settings, so those are right.
      const isWanted = platform === "darwin" ? isOn : isStored;
      // Also when nothing changes: the folder of the program may have been moved since.
      if (isOn || isWanted) await system.setOpensAtLogin(isWanted);
      if (isWanted !== isStored) {
        settings.update({ autoLaunch: isWanted });
        console.info(`[启动] 同步 macOS 登录项状态: ${stateText(isWanted)}`);
      } else if (isWanted !== isOn) console.info(`[启动] 开机自启动: ${stateText(isWanted)}`);
    },
  };
}

const stateText = (isOn: boolean) => (isOn ? "已开启" : "已关闭");

import { UnavailableError, type SystemServices } from "@riziro/desktop";

interface LauncherPorts {
  system: Pick<SystemServices, "installLauncher">;
  isPackaged: boolean;
  /** The folder of the data is named by the environment, which a launcher would not know. */
  hasOwnRoot: boolean;
}

/** Brings the entry among the system's programs up to date: this installation may have moved. */
export async function maintainLauncher({ system, isPackaged, hasOwnRoot }: LauncherPorts): Promise<void> {
  if (!isPackaged || hasOwnRoot) return;
  try {
    await system.installLauncher();
  } catch (error) {
    if (error instanceof UnavailableError) {
      console.warn("[Core] 系统未接受 riziro:// 协议注册（macOS 需依赖打包 Info.plist 声明）");
    } else console.error("[Core] 注册配对协议失败：", error);
  }
}

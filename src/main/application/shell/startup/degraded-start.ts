import type { DesktopRuntime } from "@riziro/desktop";

interface DegradedStartPorts {
  desktop: Pick<DesktopRuntime, "dialogs">;
  root: string;
  logDirectory: string;
  /** Opens the main window unless there is one. */
  showMainWindow(): Promise<void>;
}

/** An essential step failed: say so, and open the window all the same, since most things may still work. */
export async function enterDegradedStart(error: unknown, ports: DegradedStartPorts): Promise<void> {
  console.error("[启动] bootstrap 致命错误，进入降级模式:", error);
  void ports.desktop.dialogs
    .showMessage({
      kind: "error",
      title: "Riziro 启动遇到错误",
      text: degradedStartText(error, ports.root, ports.logDirectory),
    })
    .catch(() => {});
  try {
    await ports.showMainWindow();
  } catch (windowError) {
    console.error("[启动] 降级窗口创建也失败:", windowError);
  }
}

function degradedStartText(error: unknown, root: string, logDirectory: string): string {
  const cause = error instanceof Error ? (error.stack ?? error.message) : String(error);
  return [
    "部分功能可能不可用：",
    "",
    cause,
    "",
    `日志位置：${logDirectory}`,
    "",
    "常见原因与排查：",
    `1. Riziro 进程状态异常（终端运行 kill ${process.pid} 后重新启动）`,
    `2. ${root} 配置损坏（重命名 ${root} 后重启）`,
    `3. 系统 Keychain 无法解密保存的凭证（删除 ${root}/feishu.json 等后重新登录）`,
    "",
    "如需协助请到 GitHub Issues 反馈。",
  ].join("\n");
}

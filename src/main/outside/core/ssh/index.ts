import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import { deployCore, NO_ARTIFACTS, type SshDeployment } from "./deploy";
import { createSshHost } from "./host";
import { isUnknownHost, readHostKey } from "./host-key";

interface SshPorts {
  dialogs: Pick<DesktopRuntime["dialogs"], "showMessage">;
  /** Where the program for other hosts lies, if this desktop has one. */
  findArtifacts(): string | undefined;
}

/** From nothing to a Core on that host, and a way to it. */
export async function bringCoreTo(name: string, window: DesktopWindow, ports: SshPorts): Promise<SshDeployment> {
  if (process.platform === "win32") throw new Error("Windows 桌面暂不支持 SSH 环境");
  const artifacts = ports.findArtifacts();
  if (!artifacts) throw new Error(NO_ARTIFACTS);
  const host = createSshHost(name);
  const { exitCode, stderr } = await host.run("true");
  if (exitCode !== 0 && isUnknownHost(stderr)) await meet(name, window, ports);
  return deployCore(host, artifacts);
}

async function meet(name: string, window: DesktopWindow, { dialogs }: SshPorts): Promise<void> {
  const key = await readHostKey(name);
  const answer = await dialogs.showMessage({
    window,
    kind: "warning",
    title: "第一次连接这台主机",
    text: `${name} 的主机密钥指纹是\n${key.fingerprint}\n\n请和那台主机上显示的核对，一致时再信任它。`,
    buttons: ["信任并继续", "取消"],
    defaultButton: 1,
    cancelButton: 1,
  });
  if (answer !== 0) throw new Error(`没有信任 ${name} 的主机密钥，连接已取消`);
  await key.accept();
}

import { runProcess } from "../../processes";
import type { LoginItem } from "../platform";

const key = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run";

/** The system starts every command line under this registry key after login. */
export const runKey: LoginItem = {
  isSet: async () => (await runProcess("reg", ["query", key, "/v", "Riziro"])).exitCode === 0,
  async set(startCommand) {
    const args = ["add", key, "/v", "Riziro", "/t", "REG_SZ", "/d", commandLine(startCommand), "/f"];
    if ((await runProcess("reg", args)).exitCode !== 0) throw new Error("无法写入开机启动设置");
  },
  async clear() {
    if (!(await runKey.isSet())) return;
    const { exitCode } = await runProcess("reg", ["delete", key, "/v", "Riziro", "/f"]);
    if (exitCode !== 0) throw new Error("无法清除开机启动设置");
  },
};

/** One line that programs split into the same arguments again. */
export function commandLine(startCommand: readonly string[]): string {
  return startCommand
    .map((argument) => `"${argument.replace(/(\\*)"/g, '$1$1\\"').replace(/(\\+)$/, "$1$1")}"`)
    .join(" ");
}

import { registry } from "../../processes";
import type { LoginItem } from "../operating-system";

const key = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run";
const name = "Riziro";

/** The system starts every command line under this registry key after login. */
export const runKey: LoginItem = {
  isSet: async () => registry.read(key, name) !== undefined,
  set: (startCommand) => registry.write(key, name, commandLine(startCommand)),
  async clear() {
    if (await runKey.isSet()) await registry.remove(key, name);
  },
};

/** One line that programs split into the same arguments again. */
export function commandLine(startCommand: readonly string[]): string {
  return startCommand
    .map((argument) => `"${argument.replace(/(\\*)"/g, '$1$1\\"').replace(/(\\+)$/, "$1$1")}"`)
    .join(" ");
}

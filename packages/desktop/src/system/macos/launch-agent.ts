import { access, mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import type { LoginItem } from "../operating-system";

const label = "riziro.start";
const agentFile = () => path.join(homedir(), "Library", "LaunchAgents", `${label}.plist`);

const CLOSED =
  "macOS 不让登录时启动的程序读取“文稿”“桌面”和“下载”文件夹。请把 Riziro 的文件夹移到别处，再打开开机自启动";

/** What starts at login can ask nobody for the folders that the system guards, and would fail without a word. */
function isClosedAtLogin(file: string): boolean {
  const [folder] = path.relative(homedir(), file).split(path.sep);
  return path.isAbsolute(file) && ["Documents", "Desktop", "Downloads"].includes(folder!);
}

/** The system reads the file at the next login; nothing starts now. */
export const launchAgent: LoginItem = {
  isSet: () =>
    access(agentFile()).then(
      () => true,
      () => false,
    ),
  async set(startCommand) {
    const description = agentDescription(startCommand);
    // The system tells the person of every change.
    if ((await readFile(agentFile(), "utf8").catch(() => "")) === description) return;
    if (startCommand.some(isClosedAtLogin)) throw new Error(CLOSED);
    await mkdir(path.dirname(agentFile()), { recursive: true });
    await writeFile(agentFile(), description);
  },
  clear: () => rm(agentFile(), { force: true }),
};

export function agentDescription(startCommand: readonly string[]): string {
  const escape = (text: string) => text.replace(/[&<>]/g, (character) => `&#${character.charCodeAt(0)};`);
  const program = startCommand.map((argument) => `    <string>${escape(argument)}</string>`).join("\n");
  return `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0">
<dict>
  <key>Label</key>
  <string>${label}</string>
  <key>ProgramArguments</key>
  <array>
${program}
  </array>
  <key>RunAtLoad</key>
  <true/>
  <key>ProcessType</key>
  <string>Interactive</string>
</dict>
</plist>
`;
}

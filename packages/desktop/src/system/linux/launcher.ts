import { mkdir, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { applicationIcon } from "../../icon";
import { runProcess } from "../../processes";

export const launcherName = "riziro.desktop";
const linkType = "x-scheme-handler/riziro";
/** The kind of file that a person takes along to another computer, or gets from somebody. */
const packageType = "application/x-riziro-package";
const packageDescription = `<?xml version="1.0" encoding="UTF-8"?>
<mime-info xmlns="http://www.freedesktop.org/standards/shared-mime-info">
  <mime-type type="${packageType}">
    <comment>Riziro 备份或分享包</comment>
    <glob pattern="*.riziro-backup" weight="80"/>
    <glob pattern="*.riziro-share" weight="80"/>
  </mime-type>
</mime-info>
`;

/** Puts Riziro among the desktop's programs, and makes it the one for its links. */
export async function installLauncher(startCommand: readonly string[]): Promise<void> {
  const data = process.env["XDG_DATA_HOME"] || path.join(homedir(), ".local", "share");
  const icon = path.join(data, "icons", "hicolor", "128x128", "apps", "riziro.png");
  const entry = path.join(data, "applications", launcherName);
  const types = path.join(data, "mime", "packages", "riziro.xml");
  for (const file of [icon, entry, types]) await mkdir(path.dirname(file), { recursive: true });
  await writeFile(icon, applicationIcon);
  await writeFile(
    entry,
    `${desktopEntry(startCommand, " %u")}Icon=${icon}
Comment=和 AI 智能体一起处理自己的文件
Categories=Development;Utility;
StartupWMClass=Riziro
MimeType=${linkType};${packageType};
`,
  );
  await writeFile(types, packageDescription);
  // Where it is missing, packages are opened from within.
  await runProcess("update-mime-database", [path.join(data, "mime")]).catch(() => {});
  const { exitCode, stderr } = await runProcess("xdg-mime", ["default", launcherName, linkType, packageType]);
  if (exitCode !== 0) throw new Error(stderr.trim() || "xdg-mime 失败");
}

export function desktopEntry(startCommand: readonly string[], place = ""): string {
  return `[Desktop Entry]\nType=Application\nName=Riziro\nExec=${startCommand.map(quoted).join(" ")}${place}\nTerminal=false\n`;
}

/** An argument is read twice: as text of the file, then as part of a command line. */
function quoted(argument: string): string {
  // Where there is no desktop, `xdg-open` reads the entry itself and understands no quotes.
  if (/^[\w@+=:,./-]+$/.test(argument)) return argument;
  const inCommandLine = argument.replace(/["`$\\]/g, "\\$&").replaceAll("%", "%%");
  return `"${inCommandLine.replaceAll("\\", "\\\\").replaceAll("\n", "\\n")}"`;
}

import { runProcess } from "../../processes";
import { runPowershell } from "./powershell";
import { commandLine } from "./run-key";

const classes = "HKCU\\Software\\Classes";
/** What a person takes along to another computer, or gets from somebody. */
const packageKind = "Riziro.Package";
const packageEndings = [".riziro-backup", ".riziro-share"];

const shortcutScript = `
$shell = New-Object -ComObject WScript.Shell
$shortcut = $shell.CreateShortcut((Join-Path $shell.SpecialFolders.Item('Programs') 'Riziro.lnk'))
$shortcut.TargetPath = $request.program
$shortcut.Arguments = $request.arguments
$shortcut.Save()
`;

/** Makes Riziro the program for its links and packages, and puts it into the start menu. */
export async function installLauncher(startCommand: readonly string[]): Promise<void> {
  for (const [key, name, value] of registryValues(startCommand)) {
    const place = [`${classes}\\${key}`, ...(name ? ["/v", name] : ["/ve"])];
    const { exitCode, stderr } = await runProcess("reg", ["add", ...place, "/d", value, "/f"]);
    if (exitCode !== 0) throw new Error(stderr.trim());
  }
  const [program = "", ...rest] = startCommand;
  await runPowershell(shortcutScript, { program, arguments: commandLine(rest) });
}

/**
 * The system puts a link, as any page may write it, in the place of %1 and starts the program itself. A command interpreter
 * or a batch file in between would run what stands in the link.
 */
export function registryValues(startCommand: readonly string[]): [key: string, name: string, value: string][] {
  const open = `${commandLine(startCommand)} "%1"`;
  return [
    ["riziro", "", "URL:Riziro"],
    ["riziro", "URL Protocol", ""],
    ["riziro\\shell\\open\\command", "", open],
    [packageKind, "", "Riziro 备份或分享包"],
    [`${packageKind}\\shell\\open\\command`, "", open],
    ...packageEndings.map((ending): [string, string, string] => [ending, "", packageKind]),
  ];
}

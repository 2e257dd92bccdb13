import { runProcess } from "../../processes";
import { runPowershell } from "./powershell";
import { commandLine } from "./run-key";

const linkKey = "HKCU\\Software\\Classes\\riziro";

// The window of the program that starts us would stay behind ours, so it begins minimised.
const shortcutScript = `
$shell = New-Object -ComObject WScript.Shell
$shortcut = $shell.CreateShortcut((Join-Path $shell.SpecialFolders.Item('Programs') 'Riziro.lnk'))
$shortcut.TargetPath = $request.program
$shortcut.Arguments = $request.arguments
$shortcut.WindowStyle = 7
$shortcut.Save()
`;

/** Puts Riziro into the start menu, and makes it the program for its links. */
export async function installLauncher([program = "", ...rest]: readonly string[]): Promise<void> {
  await runPowershell(shortcutScript, { program, arguments: commandLine(rest) });
  const values = [
    [linkKey, "/ve", "/d", "URL:Riziro"],
    [linkKey, "/v", "URL Protocol", "/d", ""],
    [`${linkKey}\\shell\\open\\command`, "/ve", "/d", `${commandLine([program, ...rest])} "%1"`],
  ];
  for (const value of values) {
    const { exitCode, stderr } = await runProcess("reg", ["add", ...value, "/f"]);
    if (exitCode !== 0) throw new Error(stderr.trim());
  }
}

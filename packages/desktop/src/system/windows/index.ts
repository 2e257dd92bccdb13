import type { Platform } from "../platform";
import { windowsClipboard } from "./clipboard";
import { dataProtection } from "./data-protection";
import { windowsDialogs } from "./dialogs";
import { defaultApplicationFor, moveToTrash, programsHolding } from "./files";
import { installLauncher } from "./launcher";
import { microphoneAccess } from "./microphone";
import { pasteText } from "./paste";
import { runPowershell } from "./powershell";
import { runKey } from "./run-key";

// Neither a command shell nor a program that would split the target at blanks or commas ever reads it.
const openScript = `
$start = New-Object Diagnostics.ProcessStartInfo $request.target
$start.UseShellExecute = $true
[void][Diagnostics.Process]::Start($start)
`;

// No file name contains a double quote on this system.
const showScript = `
$start = New-Object Diagnostics.ProcessStartInfo 'explorer.exe', ('/select,"' + $request.target.Replace('"', '') + '"')
[void][Diagnostics.Process]::Start($start)
`;

export function createWindows(): Platform {
  const open = (target: string) => runPowershell<void>(openScript, { target });
  return {
    dialogs: windowsDialogs,
    clipboard: windowsClipboard,
    keychain: dataProtection,
    openAddress: open,
    openPath: open,
    showInFolder: (target) => runPowershell(showScript, { target }),
    moveToTrash,
    defaultApplicationFor,
    programsHolding,
    pasteText,
    microphoneAccess,
    loginItem: runKey,
    installLauncher,
    whyUnavailable: () => undefined,
  };
}

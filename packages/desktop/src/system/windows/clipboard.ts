import { writeFile } from "node:fs/promises";
import path from "node:path";
import { inTemporaryFolder } from "../../files";
import type { Clipboard } from "../../runtime";
import { runPowershell } from "./powershell";

const forms = "Add-Type -AssemblyName System.Windows.Forms, System.Drawing";

const readTextScript = `${forms}
$answer = [Windows.Forms.Clipboard]::GetText()
`;

const writeTextScript = `${forms}
$text = [IO.File]::ReadAllText($request.file)
if ($text) { [Windows.Forms.Clipboard]::SetText($text) } else { [Windows.Forms.Clipboard]::Clear() }
`;

// Some programs take only the PNG itself, others only a bitmap.
const writeImageScript = `${forms}
$stream = New-Object IO.MemoryStream (, [IO.File]::ReadAllBytes($request.file))
$data = New-Object Windows.Forms.DataObject
$data.SetData('PNG', $false, $stream)
$data.SetImage([Drawing.Image]::FromStream($stream))
[Windows.Forms.Clipboard]::SetDataObject($data, $true)
`;

export const windowsClipboard: Clipboard = {
  readText: () => runPowershell<string>(readTextScript, {}),
  writeText: (text) => runWithFile(writeTextScript, text),
  writeImage: (png) => runWithFile(writeImageScript, png),
};

/** Contents of any size reach the script through a file in the user's own temporary folder. */
const runWithFile = (script: string, content: string | Uint8Array): Promise<void> =>
  inTemporaryFolder("clipboard", async (folder) => {
    const file = path.join(folder, "content");
    await writeFile(file, content);
    await runPowershell(script, { file });
  });

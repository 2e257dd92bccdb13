import path from "node:path";
import type { Dialogs, FileFilter } from "../../runtime";
import { messageButtons } from "../message-buttons";
import { showPlainMessage } from "./plain-message";
import { runPowershell } from "./powershell";

// The first window of a program that was started without a console stays invisible, so that one is an empty owner.
// It also keeps the dialog in front of all other windows.
const forms = `
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
[Windows.Forms.Application]::EnableVisualStyles()
$owner = New-Object Windows.Forms.Form -Property @{
  TopMost = $true; ShowInTaskbar = $false; Opacity = 0; StartPosition = 'CenterScreen'; FormBorderStyle = 'None'
}
$owner.Show()
$owner.Activate()
`;

const openScript = `${forms}
$answer = @()
if ($request.directories) {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $request.title }
  if ($request.folder) { $dialog.SelectedPath = $request.folder }
  if ($dialog.ShowDialog($owner) -eq 'OK') { $answer = @($dialog.SelectedPath) }
} else {
  $dialog = New-Object Windows.Forms.OpenFileDialog -Property @{
    Title = $request.title; Filter = $request.filter; Multiselect = $request.multiple
  }
  if ($request.folder) { $dialog.InitialDirectory = $request.folder }
  if ($dialog.ShowDialog($owner) -eq 'OK') { $answer = @($dialog.FileNames) }
}
`;

const saveScript = `${forms}
$dialog = New-Object Windows.Forms.SaveFileDialog -Property @{
  Title = $request.title; Filter = $request.filter; FileName = $request.name
}
if ($request.folder) { $dialog.InitialDirectory = $request.folder }
if ($dialog.ShowDialog($owner) -eq 'OK') { $answer = $dialog.FileName }
`;

const messageScript = `${forms}
$font = [Drawing.SystemFonts]::MessageBoxFont
$form = New-Object Windows.Forms.Form -Property @{
  Text = $request.title; Font = $font; TopMost = $true; StartPosition = 'CenterScreen'; AutoSize = $true
  AutoSizeMode = 'GrowAndShrink'; FormBorderStyle = 'FixedDialog'; MaximizeBox = $false; MinimizeBox = $false
}
$rows = New-Object Windows.Forms.TableLayoutPanel -Property @{
  ColumnCount = 2; AutoSize = $true; AutoSizeMode = 'GrowAndShrink'; Padding = 12
}
$iconName = $request.icon
$icon = New-Object Windows.Forms.PictureBox -Property @{
  Image = ([Drawing.SystemIcons]::$iconName).ToBitmap(); SizeMode = 'AutoSize'; Margin = 8
}
$lines = $request.text -replace "\`r?\`n", "\`r\`n"
$space = New-Object Drawing.Size 480, 0
$wrapping = [Windows.Forms.TextFormatFlags] 'WordBreak, TextBoxControl'
$needed = [Windows.Forms.TextRenderer]::MeasureText($lines, $font, $space, $wrapping)
$text = New-Object Windows.Forms.TextBox -Property @{
  Multiline = $true; ReadOnly = $true; BorderStyle = 'None'; TabStop = $false; Text = $lines; Margin = 8
  Width = 500; Height = [Math]::Min($needed.Height + 8, 420)
  ScrollBars = $(if ($needed.Height -gt 412) { 'Vertical' } else { 'None' })
}
$buttons = New-Object Windows.Forms.FlowLayoutPanel -Property @{ AutoSize = $true; Anchor = 'Right' }
$script:chosen = $request.cancelButton
for ($index = 0; $index -lt $request.labels.Count; $index++) {
  $button = New-Object Windows.Forms.Button -Property @{
    Text = $request.labels[$index]; UseMnemonic = $false; AutoSize = $true; Tag = $index
  }
  $button.Add_Click({ $script:chosen = $this.Tag; $form.Close() })
  $buttons.Controls.Add($button)
  if ($index -eq $request.defaultButton) { $form.AcceptButton = $button }
  if ($index -eq $request.cancelButton) { $form.CancelButton = $button }
}
$rows.Controls.Add($icon, 0, 0)
$rows.Controls.Add($text, 1, 0)
$rows.Controls.Add($buttons, 0, 1)
$rows.SetColumnSpan($buttons, 2)
$form.Controls.Add($rows)
$form.ActiveControl = $form.AcceptButton
[void]$form.ShowDialog($owner)
$answer = $script:chosen
`;

const icons = { info: "Information", warning: "Warning", error: "Error" } as const;

/** The request travels in an environment variable, which has a limit. */
const longestText = 8_000;

export const windowsDialogs: Dialogs = {
  async openFiles({ title = "选择", startIn = "", filters, multiple = false, directories = false }) {
    const request = { title, folder: startIn, filter: filterText(filters), multiple, directories };
    return runPowershell<string[]>(openScript, request);
  },
  async saveFile({ title = "保存", suggestedPath = "", filters }) {
    const folder = path.win32.isAbsolute(suggestedPath) ? path.win32.dirname(suggestedPath) : "";
    const request = { title, folder, name: path.win32.basename(suggestedPath), filter: filterText(filters) };
    return (await runPowershell<string | null>(saveScript, request)) ?? undefined;
  },
  async showMessage(options) {
    const { kind, title } = options;
    const text = options.text.slice(0, longestText);
    const buttons = messageButtons(options);
    try {
      return await runPowershell<number>(messageScript, { title, text, icon: icons[kind], ...buttons }).catch(() =>
        showPlainMessage({ kind, title, text }, buttons),
      );
    } catch {
      process.stderr.write(`${title}\n${options.text}\n`);
      return options.unshownButton ?? buttons.cancelButton;
    }
  },
};

export function filterText(filters: readonly FileFilter[] = []): string {
  return filters
    .map(({ name, extensions }) => {
      const isAny = extensions.length === 0 || extensions.includes("*");
      const patterns = isAny ? "*.*" : extensions.map((extension) => `*.${extension}`).join(";");
      return `${name.replaceAll("|", " ")}|${patterns}`;
    })
    .join("|");
}

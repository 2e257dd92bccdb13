/** The whole line. Names never begin like an option, and arguments hold nothing that PowerShell would run. */
const readOnlyCommands: readonly RegExp[] = [
  /^(Get-Location|pwd|Get-Date|Get-ChildItem)$/i,
  /^Get-Process([ \t]+-Name[ \t]+\w[\w.-]*)?$/i,
  /^Get-Command[ \t]+(-Name[ \t]+)?\w[\w.-]*$/i,
  /^(Get-Item|Test-Path)[ \t]+[^|><;&`$(){}@\r\n]+$/i,
];

/** To look into one, Windows logs in there. */
const networkFolder = /[\\/]{2}/;

export function isReadOnlyPowerShellCommand(line: string): boolean {
  const command = line.trim();
  return readOnlyCommands.some((pattern) => pattern.test(command)) && !networkFolder.test(command);
}

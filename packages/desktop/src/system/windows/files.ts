import type { DefaultApplication } from "../../runtime";
import { runPowershell } from "./powershell";

// With all dialogs, the system asks before it deletes for good what does not fit into the bin.
const trashScript = `
Add-Type -AssemblyName Microsoft.VisualBasic
$files = [Microsoft.VisualBasic.FileIO.FileSystem]
if ([IO.Directory]::Exists($request.path)) { $files::DeleteDirectory($request.path, 'AllDialogs', 'SendToRecycleBin') }
else { $files::DeleteFile($request.path, 'AllDialogs', 'SendToRecycleBin') }
`;

const applicationScript = `
Add-Type -AssemblyName System.Drawing
Add-Type -Namespace Riziro -Name Shell -MemberDefinition '[DllImport("shlwapi.dll", CharSet = CharSet.Unicode)] public static extern int AssocQueryString(int flags, int what, string extension, string verb, System.Text.StringBuilder text, ref int length);'
function Ask($what) {
  $length = 1024
  $text = New-Object Text.StringBuilder $length
  $result = [Riziro.Shell]::AssocQueryString(0x400, $what, [IO.Path]::GetExtension($request.path), [NullString]::Value, $text, [ref]$length)
  if ($result -eq 0) { $text.ToString() }
}
$name = Ask 4
$program = Ask 2
if (-not $program) { $program = $request.path }
if ($name) {
  $png = New-Object IO.MemoryStream
  [Drawing.Icon]::ExtractAssociatedIcon($program).ToBitmap().Save($png, [Drawing.Imaging.ImageFormat]::Png)
  $answer = @{ name = $name; appPath = $program; iconDataUrl = 'data:image/png;base64,' + [Convert]::ToBase64String($png.ToArray()) }
}
`;

const holdersScript = `
Add-Type -Namespace Riziro -Name Restart -MemberDefinition '
[StructLayout(LayoutKind.Sequential, CharSet = CharSet.Unicode)] public struct Holder {
  public int Id; public System.Runtime.InteropServices.ComTypes.FILETIME Started;
  [MarshalAs(UnmanagedType.ByValTStr, SizeConst = 256)] public string Name;
  [MarshalAs(UnmanagedType.ByValTStr, SizeConst = 64)] public string Service;
  public int Kind; public uint Status; public uint Terminal; public bool Restartable;
}
[DllImport("rstrtmgr.dll", CharSet = CharSet.Unicode)] static extern int RmStartSession(out uint session, int flags, System.Text.StringBuilder key);
[DllImport("rstrtmgr.dll", CharSet = CharSet.Unicode)] static extern int RmRegisterResources(uint session, uint count, string[] files, uint programs, IntPtr none, uint services, string[] names);
[DllImport("rstrtmgr.dll")] static extern int RmGetList(uint session, out uint needed, ref uint count, [In, Out] Holder[] holders, ref uint reasons);
[DllImport("rstrtmgr.dll")] static extern int RmEndSession(uint session);
public static string[] Holders(string path) {
  uint session, needed, count = 64, reasons = 0;
  var holders = new Holder[count];
  if (RmStartSession(out session, 0, new System.Text.StringBuilder(64)) != 0) return new string[0];
  try {
    if (RmRegisterResources(session, 1, new[] { path }, 0, IntPtr.Zero, 0, null) != 0) return new string[0];
    if (RmGetList(session, out needed, ref count, holders, ref reasons) != 0) return new string[0];
    Array.Resize(ref holders, (int)count);
    return Array.ConvertAll(holders, holder => holder.Name);
  } finally { RmEndSession(session); }
}'
$answer = @([Riziro.Restart]::Holders($request.path))
`;

export const moveToTrash = (path: string) => runPowershell<void>(trashScript, { path });
export const programsHolding = (path: string) => runPowershell<string[]>(holdersScript, { path }, 3_000);
export const defaultApplicationFor = async (path: string) =>
  (await runPowershell<DefaultApplication | null>(applicationScript, { path }, 4_000)) ?? undefined;

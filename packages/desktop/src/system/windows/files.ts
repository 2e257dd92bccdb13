import type { DefaultApplication } from "../../runtime";
import { runPowershell } from "./powershell";
import { askShell, type Shell } from "./shell-process";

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

export const defaultApplicationFor = async (path: string) =>
  (await runPowershell<DefaultApplication | null>(applicationScript, { path }, 4_000)) ?? undefined;

export async function moveToTrash(path: string): Promise<void> {
  await askShell(trash, path);
}
export const programsHolding = async (path: string) => (await askShell(holders, path, { timeoutMs: 3_000 })) ?? [];

// Their texts run in another process, so these two name nothing outside themselves.

/** Only what does not fit into the bin is asked about, before it is deleted for good. */
function trash({ koffi, owner }: Shell, path: string): void {
  const operation = koffi.struct({
    window: "uintptr_t",
    kind: "uint32_t",
    // A list, which an empty name ends.
    from: "str16",
    to: "void *",
    flags: "uint16_t",
    isAborted: "int",
    names: "void *",
    title: "void *",
  });
  const [remove, toTheBin] = [3, 0x4050];
  const request = { window: owner(), kind: remove, from: `${path}\0`, to: null, flags: toTheBin };
  const rest = { isAborted: 0, names: null, title: null };
  const change = koffi.load("shell32.dll").func("SHFileOperationW", "int", [koffi.inout(koffi.pointer(operation))]);
  const whole = { ...request, ...rest };
  const result = change(whole) as number;
  if (result !== 0 || whole.isAborted) throw new Error(whole.isAborted ? "已取消" : `${result}`);
}

function holders({ call }: Shell, path: string): string[] {
  const session = [0];
  const [most, bytesOfOne, nameAt, nameBytes] = [64, 668, 12, 512];
  const [needed, count, reasons] = [[0], [most], [0]];
  const found = Buffer.alloc(most * bytesOfOne);
  const start = "int RmStartSession(_Out_ uint32_t *, uint32_t, void *)";
  if (call("rstrtmgr", start, session, 0, Buffer.alloc(66)) !== 0) return [];
  const register = "int RmRegisterResources(uint32_t, uint32_t, str16 *, uint32_t, void *, uint32_t, void *)";
  call("rstrtmgr", register, session[0], 1, [path], 0, null, 0, null);
  const list = "int RmGetList(uint32_t, _Out_ uint32_t *, _Inout_ uint32_t *, void *, _Out_ uint32_t *)";
  const result = call("rstrtmgr", list, session[0], needed, count, found, reasons);
  call("rstrtmgr", "int RmEndSession(uint32_t)", session[0]);
  return Array.from({ length: result === 0 ? count[0]! : 0 }, (_, index) => {
    const start = index * bytesOfOne + nameAt;
    return found.toString("utf16le", start, start + nameBytes).split("\0")[0]!;
  });
}

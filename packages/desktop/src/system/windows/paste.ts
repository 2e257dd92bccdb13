import { setTimeout as delay } from "node:timers/promises";
import { windowsClipboard } from "./clipboard";
import { runPowershell } from "./powershell";

const settledMs = 80;
/** A program reads what it pastes a moment after the keys. */
const takenMs = 400;
const limitMs = 10_000;

// Control down, V down, V up, Control up.
const keysScript = `
Add-Type -TypeDefinition @'
using System;
using System.ComponentModel;
using System.Runtime.InteropServices;
public static class PasteKeys {
  [StructLayout(LayoutKind.Sequential)] struct Key { public ushort Code, Scan; public uint Flags, Time; public IntPtr Extra; }
  [StructLayout(LayoutKind.Sequential)] struct Pointer { public int X, Y; public uint Data, Flags, Time; public IntPtr Extra; }
  [StructLayout(LayoutKind.Explicit)] struct Either { [FieldOffset(0)] public Key Key; [FieldOffset(0)] public Pointer Pointer; }
  [StructLayout(LayoutKind.Sequential)] struct Input { public uint Type; public Either Of; }
  [DllImport("user32.dll", SetLastError = true)] static extern uint SendInput(uint count, Input[] inputs, int size);
  static Input Press(ushort code, uint flags) {
    var input = new Input { Type = 1 };
    input.Of.Key = new Key { Code = code, Flags = flags };
    return input;
  }
  public static void Send() {
    var keys = new[] { Press(0x11, 0), Press(0x56, 0), Press(0x56, 2), Press(0x11, 2) };
    if (SendInput(4, keys, Marshal.SizeOf(typeof(Input))) != 4)
      throw new Exception("SendInput failed: " + new Win32Exception(Marshal.GetLastWin32Error()).Message);
  }
}
'@
[PasteKeys]::Send()
`;

export async function pasteText(text: string): Promise<void> {
  const before = await windowsClipboard.readText();
  await windowsClipboard.writeText(text);
  await delay(settledMs);
  await runPowershell<void>(keysScript, {}, limitMs);
  await delay(takenMs);
  if (before && (await windowsClipboard.readText()) === text) await windowsClipboard.writeText(before);
}

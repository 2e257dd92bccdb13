/*
 * Reads values from the Windows registry by running reg.exe, named by its full path so that PATH
 * plays no part.
 */
import { win32 } from "node:path";
import { outputOf, type Machine } from "./machine";

export const windowsProgram = ({ env }: Machine, ...names: string[]): string =>
  win32.join(env["SystemRoot"] ?? env["SYSTEMROOT"] ?? "C:\\Windows", "System32", ...names);

export async function readRegistryValue(machine: Machine, key: string, name: string): Promise<string | undefined> {
  const output = await outputOf(machine, windowsProgram(machine, "reg.exe"), ["query", key, "/v", name]);
  const variable = (wanted: string) =>
    Object.entries(machine.env).find(([one]) => one.toLowerCase() === wanted.toLowerCase())?.[1];
  // From "InstallPath    REG_SZ    C:\Tools\Git" this takes "C:\Tools\Git", spaces inside a path
  // included. A reference such as %NAME% is replaced whatever its case, and stays as written when
  // no such variable exists. Failed output counts as empty and gives undefined.
  return /\sREG_(?:EXPAND_)?SZ[ \t]+(.+)/
    .exec(output ?? "")?.[1]
    ?.trim()
    .replace(/%([^%;]+)%/g, (reference, wanted: string) => variable(wanted) ?? reference);
}

/** Where the installer of a program has put it, for everybody or for this user alone. */
export async function installFolderOf(
  machine: Machine,
  product: "GitForWindows" | "Node.js",
): Promise<string | undefined> {
  const read = (hive: string) => readRegistryValue(machine, `${hive}\\SOFTWARE\\${product}`, "InstallPath");
  return (await read("HKLM")) ?? read("HKCU");
}

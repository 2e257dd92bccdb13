import { standalone } from "@riziro/shared";
import { registry } from "../../processes";
import { windowsOfWindows } from "./floating-windows";
import { commandLine } from "./run-key";
import { askShell, type Shell } from "./shell-process";

/** By this the taskbar knows that shortcut and windows belong together. */
const applicationId = "Riziro";
const classes = "HKCU\\Software\\Classes";
/** The kind of file that a person takes along to another computer, or gets from somebody. */
const packageKind = "Riziro.Package";
const packageEndings = [".riziro-backup", ".riziro-share"];

/** Makes Riziro the program for its links and packages, and puts it into the start menu. */
export async function installLauncher(startCommand: readonly string[]): Promise<void> {
  for (const [key, name, value] of registryValues(startCommand)) {
    await registry.write(`${classes}\\${key}`, name, value);
  }
  const [program = "", ...rest] = startCommand;
  await askShell(saveShortcut, { program, words: commandLine(rest), id: applicationId });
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

const claimed = new Set<number>();

/**
 * To Windows a window is one of the browser: what the person pins to the taskbar would be that. Tells it whose the new
 * windows of our browsers are.
 */
export async function claimWindows(startCommand: readonly string[]): Promise<void> {
  const windows = (await windowsOfWindows.browserWindows()).filter((window) => !claimed.has(window));
  if (windows.length === 0) return;
  for (const window of windows) claimed.add(window);
  await askShell(nameWindows, { windows, program: applicationId, command: commandLine(startCommand) });
}

const nameWindows = standalone(function nameWindows(
  { call, nameProgram, id }: Shell,
  { windows, program, command }: { windows: number[]; program: string; command: string },
): void {
  for (const window of windows) {
    const store: unknown[] = [null];
    const declaration = "int SHGetPropertyStoreForWindow(uintptr_t, void *, _Out_ void **)";
    const result = call("shell32", declaration, window, id("886D8EEB-8CF2-4446-8D02-CDBA1DBDCF99"), store) as number;
    if (result !== 0) throw new Error(`0x${(result >>> 0).toString(16)}`);
    const [startsWith, isCalled, isKnownAs] = [2, 4, 5];
    nameProgram(store[0], { [startsWith]: command, [isCalled]: "Riziro", [isKnownAs]: program });
  }
});

const saveShortcut = standalone(function saveShortcut(
  { call, create, method, get, id, text, nameProgram }: Shell,
  to: { program: string; words: string; id: string },
): void {
  const startMenu = id("A77F5D77-2E2B-44C3-A6A2-ABA601054A51");
  const folder = [null];
  const declaration = "int SHGetKnownFolderPath(void *, uint32_t, void *, _Out_ void **)";
  if (call("shell32", declaration, startMenu, 0, null, folder) !== 0) throw new Error("no start menu");
  const shortcut = create("00021401-0000-0000-C000-000000000046", "000214F9-0000-0000-C000-000000000046");
  method(shortcut, 20, ["str16"], to.program);
  method(shortcut, 11, ["str16"], to.words);
  const isKnownAs = 5;
  nameProgram(get(shortcut, 0, ["void *"], id("886D8EEB-8CF2-4446-8D02-CDBA1DBDCF99")), { [isKnownAs]: to.id });
  const file = get(shortcut, 0, ["void *"], id("0000010B-0000-0000-C000-000000000046"));
  method(file, 6, ["str16", "int"], `${text(folder[0])}\\Riziro.lnk`, 1);
});

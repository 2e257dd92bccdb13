import { registry } from "../../processes";
import { commandLine } from "./run-key";
import { askShell, type Shell } from "./shell-process";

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
  await askShell(saveShortcut, { program, words: commandLine(rest) });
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

/** The text of this function runs in another process, so it names nothing outside itself. */
function saveShortcut({ call, create, method, get, id, text }: Shell, to: { program: string; words: string }): void {
  const startMenu = id("A77F5D77-2E2B-44C3-A6A2-ABA601054A51");
  const folder = [null];
  const declaration = "int SHGetKnownFolderPath(void *, uint32_t, void *, _Out_ void **)";
  if (call("shell32", declaration, startMenu, 0, null, folder) !== 0) throw new Error("no start menu");
  const shortcut = create("00021401-0000-0000-C000-000000000046", "000214F9-0000-0000-C000-000000000046");
  method(shortcut, 20, ["str16"], to.program);
  method(shortcut, 11, ["str16"], to.words);
  const file = get(shortcut, 0, ["void *"], id("0000010B-0000-0000-C000-000000000046"));
  method(file, 6, ["str16", "int"], `${text(folder[0])}\\Riziro.lnk`, 1);
}

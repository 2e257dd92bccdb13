/*
 * Shows the file dialogs and messages of Windows from another process. The methods of
 * windowsDialogs turn their options into a plain request, and ask hands it to chooseFiles or
 * showMessage, which call the system there and answer with paths or the index of a button. When a
 * message cannot be shown, its words go to the error output and a button is settled without the
 * person.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { standalone } from "@riziro/shared";
import { inTemporaryFolder } from "../../files";
import { createJob, type Job } from "../../processes";
import type { Dialogs, FileFilter } from "../../runtime";
import { messageButtons, type MessageButtons, type MessageOptions } from "../message-buttons";
import { askShell, type Shell } from "./shell-process";

/**
 * What chooseFiles is asked: a name comes with "save", and multiple with the other two.
 */
interface FileRequest {
  kind: "open" | "folder" | "save";
  title: string;
  folder: string;
  name?: string;
  filters: { name: string; patterns: string }[];
  multiple?: boolean;
}

interface MessageRequest extends Pick<MessageOptions, "kind" | "title" | "text">, MessageButtons {
  /** Path of a file that says which controls the program knows. */
  manifest: string;
}

/** A file can be opened from within a dialog, and its program stays. */
let endsWithHost: Job | undefined;
/**
 * One job is made for the first dialog and shared by those that follow. It stands after the
 * caller's options, so they cannot replace it.
 */
const ask: typeof askShell = (dialog, request, options) =>
  askShell(dialog, request, { ...options, job: (endsWithHost ??= createJob({ withoutChildren: true })) });

/** A box grows with its text, and its buttons have to stay on the screen. */
const longestText = 1_200;

export const windowsDialogs: Dialogs = {
  async openFiles({ title, startIn = "", filters, multiple = false, directories = false, signal }) {
    const kind = directories ? "folder" : "open";
    const request = { kind, title: title ?? "选择", folder: startIn, filters: patternsOf(filters), multiple } as const;
    return (await ask(chooseFiles, request, { signal })) ?? [];
  },
  async saveFile({ title = "保存", suggestedPath = "", filters }) {
    // "C:\notes\a.txt" gives the folder "C:\notes" and the name "a.txt"; from a relative path just
    // the name is used.
    const folder = path.win32.isAbsolute(suggestedPath) ? path.win32.dirname(suggestedPath) : "";
    const name = path.win32.basename(suggestedPath);
    // A cancelled dialog answers with an empty list, so the result is undefined.
    return (await ask(chooseFiles, { kind: "save", title, folder, name, filters: patternsOf(filters) }))?.[0];
  },
  async showMessage(options) {
    const { kind, title, text } = options;
    const buttons = messageButtons(options);
    const shown = text.length > longestText ? `${text.slice(0, longestText)}…` : text;
    try {
      const chosen = await inTemporaryFolder("message", async (folder) => {
        // The system reads the manifest by its path, so the file has to be there before the
        // message is asked for.
        const manifest = path.join(folder, "controls.manifest");
        await writeFile(manifest, newControls);
        return ask(showMessage, { kind, title, text: shown, manifest, ...buttons });
      });
      // Closing the message without a button gives a number of the system's own, such as 2, which
      // arrives here as 2 - 100 = -98. No label has that index, so it counts as the cancel button.
      return buttons.labels[chosen ?? -1] === undefined ? buttons.cancelButton : chosen!;
    } catch (error) {
      // Here the text is written in full, not in the shortened form.
      process.stderr.write(`${title}\n${text}\n${(error as Error).message}\n`);
      return options.unshownButton ?? buttons.cancelButton;
    }
  },
};

export function patternsOf(filters: readonly FileFilter[] = []): FileRequest["filters"] {
  return filters.map(({ name, extensions }) => {
    // No extensions, or "*" among them, means every file; "png" and "jpg" give "*.png;*.jpg".
    const isAny = extensions.length === 0 || extensions.includes("*");
    return { name, patterns: isAny ? "*.*" : extensions.map((extension) => `*.${extension}`).join(";") };
  });
}

/** A program gets the controls of its own time unless it says that it knows the later ones. */
const newControls = `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>
<assembly xmlns="urn:schemas-microsoft-com:asm.v1" manifestVersion="1.0">
  <dependency><dependentAssembly><assemblyIdentity type="win32" name="Microsoft.Windows.Common-Controls" version="6.0.0.0"
    processorArchitecture="*" publicKeyToken="6595b64144ccf1df" language="*"/></dependentAssembly></dependency>
</assembly>`;

/**
 * Works through COM, where a method is known by its place in the interface's table. A wrong place
 * or type calls something else, so these numbers must match the interface exactly. Both dialogs
 * share the places up to 22, while 27 belongs to the one for opening.
 */
const chooseFiles = standalone(function chooseFiles(
  shell: Shell,
  { kind, title, folder, name, filters, multiple }: FileRequest,
): string[] {
  const cancelled = "0x800704c7";
  const isSaved = kind === "save";
  const dialog = isSaved
    ? shell.create("C0B4E2F3-BA21-4773-8DBA-335EC946EB8B", "84BCCD23-5FDE-4CDB-AEA4-AF64B83D78AB")
    : shell.create("DC1C5A9C-E88A-4DDE-A5A1-60F82A20AEF7", "D57C7288-D4AD-4768-BE02-9D969532D960");
  const set = (place: number, type: string, value: unknown) => shell.method(dialog, place, [type], value);
  // The options: it leaves the working folder alone, offers only what has a path, and asks before a file is replaced.
  set(9, "uint32_t", { open: 0x1848, folder: 0x868, save: 0x84a }[kind] | (multiple ? 0x200 : 0));
  set(17, "str16", title);
  if (filters.length > 0) {
    const filter = shell.koffi.struct({ name: "str16", patterns: "str16" });
    // Takes the count first and then the array, one pair of strings for each filter.
    shell.method(dialog, 4, ["uint32_t", shell.koffi.pointer(filter)], filters.length, filters);
  }
  if (name) {
    set(15, "str16", name);
    const ending = /\.(\w+)$/.exec(name)?.[1];
    // Added by the dialog when the person types a name without an ending. It goes without its dot:
    // "a.tar.gz" gives "gz".
    if (ending) set(22, "str16", ending);
  }
  if (folder) {
    const place: unknown[] = [null];
    const declaration = "int SHCreateItemFromParsingName(str16, void *, void *, _Out_ void **)";
    const kindOfItem = shell.id("43826D1E-E718-42EE-BC55-A1E261C37BFE");
    // A folder that is gone is no reason not to ask.
    if (shell.call("shell32", declaration, folder, null, kindOfItem, place) === 0) set(12, "void *", place[0]);
  }
  try {
    // Shows the dialog and waits until it is closed, so everything above must be set by now.
    // Cancelling arrives as an error and becomes an empty list; other errors go on to the caller.
    set(3, "uintptr_t", shell.owner());
  } catch (error) {
    if ((error as Error).message === cancelled) return [];
    throw error;
  }
  const pathOf = (item: unknown) => shell.text(shell.get(item, 5, ["uint32_t"], 0x80058000));
  if (isSaved) return [pathOf(shell.get(dialog, 20, []))];
  // Opening can give several items, which are counted and then fetched one by one.
  const items = shell.get(dialog, 27, []);
  const count = [0];
  shell.method(items, 7, ["_Out_ uint32_t *"], count);
  return Array.from({ length: count[0]! }, (_, index) => pathOf(shell.get(items, 8, ["uint32_t"], index)));
});

/**
 * Makes the later controls active, shows the message and gives the index of the chosen button. The
 * context has to be active before comctl32.dll is loaded, because the older version of that
 * library has no TaskDialogIndirect.
 */
const showMessage = standalone(function showMessage(shell: Shell, request: MessageRequest): number {
  const { koffi, call } = shell;
  const context = koffi.struct({
    size: "uint32_t",
    flags: "uint32_t",
    manifest: "str16",
    others: koffi.array("uint8_t", 40),
  });
  const createContext = koffi.load("kernel32.dll").func("CreateActCtxW", "intptr_t", [koffi.pointer(context)]);
  const { manifest } = request;
  const own = createContext({ size: koffi.sizeof(context), flags: 0, manifest, others: new Uint8Array(40) }) as number;
  if (!call("kernel32", "int ActivateActCtx(intptr_t, _Out_ uintptr_t *)", own, [0])) throw new Error("no controls");

  // Keeps our buttons apart from the low numbers that the system uses for its own, such as that
  // for cancelling.
  const first = 100;
  // Windows declares both structures without gaps. Here that makes 4 + 8 = 12 bytes for a button;
  // with the usual alignment it would be 16, and every later label would be read from the wrong
  // place.
  const button = koffi.pack({ id: "int", label: "str16" });
  // The fields add up to 160 bytes with pointers of eight, and the system checks the size it is
  // told. Whoever names one of the others must take its bytes from those 84.
  const box = koffi.pack({
    size: "uint32_t",
    owner: "uintptr_t",
    module: "void *",
    flags: "uint32_t",
    commonButtons: "uint32_t",
    title: "str16",
    icon: "uintptr_t",
    heading: "str16",
    text: "str16",
    buttonCount: "uint32_t",
    buttons: koffi.pointer(button),
    defaultButton: "int",
    others: koffi.array("uint8_t", 84),
  });
  const types = [koffi.pointer(box), "_Out_ int *", "void *", "void *"];
  const chosen = [0];
  // Ampersands in labels are doubled, since a single one would mark a key. The default button is
  // given by its id, not its index: index 1 becomes 101.
  const options = {
    size: koffi.sizeof(box),
    owner: shell.owner(),
    module: null,
    // The message can be closed without a button, and is as wide as its text needs.
    flags: 0x1000008,
    commonButtons: 0,
    title: "Riziro",
    icon: { warning: 0xffff, error: 0xfffe, info: 0xfffd }[request.kind],
    heading: request.title,
    text: request.text,
    buttonCount: request.labels.length,
    buttons: request.labels.map((label, index) => ({ id: first + index, label: label.replaceAll("&", "&&") })),
    defaultButton: first + request.defaultButton,
    others: new Uint8Array(84),
  };
  const result = koffi.load("comctl32.dll").func("TaskDialogIndirect", "int", types)(options, chosen, null, null);
  // The result is a signed number, and the shift makes it readable: -2147024809 becomes
  // 0x80070057.
  if (result !== 0) throw new Error(`0x${((result as number) >>> 0).toString(16)}`);
  // Id 101 becomes index 1; a negative result means that none of our buttons was chosen.
  return chosen[0]! - first;
});

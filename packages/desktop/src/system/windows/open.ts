import { standalone } from "@riziro/shared";
import { askShell, type Shell } from "./shell-process";

/** Neither a command shell nor a program that would split the target at blanks or commas ever reads it. */
export async function openTarget(target: string): Promise<void> {
  await askShell(open, target);
}

export async function showInFolder(path: string): Promise<void> {
  await askShell(select, path);
}

/** The system itself says what it cannot open, and asks with what when no program is known. */
const open = standalone(function open({ koffi, owner }: Shell, target: string): void {
  const order = koffi.struct({
    size: "uint32_t",
    flags: "uint32_t",
    owner: "uintptr_t",
    verb: "void *",
    target: "str16",
    words: "void *",
    folder: "void *",
    show: "int",
    others: koffi.array("uint64_t", 7),
  });
  const execute = koffi.load("shell32.dll").func("ShellExecuteExW", "int", [koffi.pointer(order)]);
  // This process ends at once, and must not before the other one has been started.
  const [waits, normally] = [0x100, 1];
  const options = { size: koffi.sizeof(order), flags: waits, owner: owner(), target, show: normally };
  execute({ ...options, verb: null, words: null, folder: null, others: new Array(7).fill(0) });
});

const select = standalone(function select({ call }: Shell, path: string): void {
  const item = call("shell32", "uintptr_t ILCreateFromPathW(str16)", path);
  if (!item) throw new Error("not found");
  const declaration = "int SHOpenFolderAndSelectItems(uintptr_t, uint32_t, void *, uint32_t)";
  const result = call("shell32", declaration, item, 0, null, 0) as number;
  if (result < 0) throw new Error(`0x${(result >>> 0).toString(16)}`);
});

/**
 * Work that only Windows' own libraries do, and that may take a while there. It does not need PowerShell, which is slow
 * to start and forbidden on many machines.
 */
import type * as Koffi from "koffi";
import { standalone, type Standalone } from "@riziro/shared";
import type { Job } from "../../processes";
import { runInOwnProcess } from "../own-process";

type Type = Parameters<typeof Koffi.sizeof>[0];
/** An object of the system, by its address. */
type ComObject = unknown;

/** The tools that the other process has. */
export interface Shell {
  koffi: typeof Koffi;
  /** Calls a function of a library by its declaration in C. */
  call(library: string, declaration: string, ...values: unknown[]): unknown;
  /** The bytes of an interface's id. */
  id(text: string): Buffer;
  create(classId: string, interfaceId: string): ComObject;
  /** Calls a method by its place in the interface, with the types of its arguments. Throws when it fails. */
  method(object: ComObject, place: number, types: readonly Type[], ...values: unknown[]): void;
  /** Calls a method that gives an object or a text back through its last argument. */
  get(object: ComObject, place: number, types: readonly Type[], ...values: unknown[]): ComObject;
  /** Says by which program the taskbar knows a shortcut or a window; both have such a store of properties. */
  nameProgram(store: ComObject, properties: Readonly<Record<number, string>>): void;
  /**
   * An unseen window for a dialog to belong to, which keeps it before all others and gives it the keys. It also takes the
   * invisibility that the first window of a program without a console has.
   */
  owner(): number;
  /** For a window that nobody sees. Another program may have it for a moment. */
  openClipboard(): void;
  /** What the open clipboard has in this format, if that lies in memory. */
  takeFromClipboard(format: number): Buffer | undefined;
  putOnClipboard(format: number, content: Buffer): void;
  /** The text at an address. */
  text(address: unknown): string;
}

interface Options {
  signal?: AbortSignal | undefined;
  timeoutMs?: number;
  job?: Job;
}

/** Undefined when the question was interrupted. */
export async function askShell<Request, Answer>(
  answer: Standalone<(shell: Shell, request: Request) => Answer>,
  request: Request,
  { signal, ...options }: Options = {},
): Promise<Answer | undefined> {
  const { exitCode, stdout, stderr, interruption } = await runInOwnProcess(
    { tools: openShell, answer, request },
    { ...options, ...(signal && { signal }) },
  );
  if (interruption) return undefined;
  if (exitCode !== 0) throw new Error(`Windows 没有完成：${/^\w*Error: (.*)/m.exec(stderr)?.[1] ?? exitCode}`);
  return JSON.parse(stdout) as Answer;
}

export const openShell = standalone(function openShell(koffi: typeof Koffi): Shell {
  const check = (result: unknown) => {
    if ((result as number) < 0) throw new Error(`0x${((result as number) >>> 0).toString(16)}`);
  };
  // Each declared function costs memory that is never given back.
  const functions = new Map<string, (...values: unknown[]) => unknown>();
  const call: Shell["call"] = (library, declaration, ...values) => {
    const known = functions.get(declaration) ?? koffi.load(`${library}.dll`).func(declaration);
    functions.set(declaration, known);
    return known(...values);
  };
  const given = (fill: (place: unknown[]) => void) => {
    const place: unknown[] = [null];
    fill(place);
    return place[0];
  };
  const id = (text: string) => {
    const bytes = Buffer.from(text.replaceAll("-", ""), "hex");
    // The first three numbers of an id lie the other way round.
    for (const [start, end] of [
      [0, 4],
      [4, 6],
      [6, 8],
    ])
      bytes.subarray(start, end).reverse();
    return bytes;
  };
  const method: Shell["method"] = (object, place, types, ...values) => {
    const address: unknown = koffi.decode(koffi.decode(object, "void *"), place * 8, "void *");
    check(koffi.call(address, koffi.proto("int", ["void *", ...types]), object, ...values));
  };
  const createWindow = (kind: number, style: number, ...place: number[]) => {
    const declaration =
      "uintptr_t CreateWindowExW(uint32_t, str16, str16, uint32_t, int, int, int, int, intptr_t, void *, void *, void *)";
    return call("user32", declaration, kind, "Static", "Riziro", style, ...place, null, null, null) as number;
  };
  check(call("ole32", "int OleInitialize(void *)", null));
  return {
    koffi,
    call,
    id,
    method,
    get: (object, place, types, ...values) =>
      given((answer) => method(object, place, [...types, "_Out_ void **"], ...values, answer)),
    create(classId, interfaceId) {
      const declaration = "int CoCreateInstance(void *, void *, uint32_t, void *, _Out_ void **)";
      return given((place) => check(call("ole32", declaration, id(classId), null, 1, id(interfaceId), place)));
    },
    nameProgram(store, properties) {
      const property = koffi.struct({ set: koffi.array("uint8_t", 16), number: "uint32_t" });
      const value = koffi.struct({ kind: "uint64_t", text: "str16", more: "uint64_t" });
      const [ofPrograms, isText] = [[...id("9F4C2855-9F79-4B39-A8D0-E1D42DE1D5F3")], 31];
      for (const [number, text] of Object.entries(properties)) {
        const types = [koffi.pointer(property), koffi.pointer(value)];
        method(store, 6, types, { set: ofPrograms, number: Number(number) }, { kind: isText, text, more: 0 });
      }
      method(store, 7, []);
    },
    owner() {
      call("user32", "int SetProcessDPIAware()");
      // A dialog opens at its corner, or in the middle of the screen.
      const corner = [0, 1].map((side) =>
        Math.round((call("user32", "int GetSystemMetrics(int)", side) as number) / 5),
      );
      const [inFront, frameless] = [0x88, 0x80000000];
      const window = createWindow(inFront, frameless, ...corner, 0, 0, 0);
      for (const show of [5, 5]) call("user32", "int ShowWindow(uintptr_t, int)", window, show);
      // Only the process with the last input may come to the front: this input is of the pointer, and says nothing.
      call("user32", "uint32_t SendInput(uint32_t, void *, int)", 1, Buffer.alloc(40), 40);
      call("user32", "int SetForegroundWindow(uintptr_t)", window);
      return window;
    },
    openClipboard() {
      const onlyForMessages = -3;
      const window = createWindow(0, 0, 0, 0, 0, 0, onlyForMessages);
      for (let attempt = 0; !call("user32", "int OpenClipboard(uintptr_t)", window); attempt++) {
        if (attempt === 50) throw new Error("the clipboard is in use");
        call("kernel32", "void Sleep(uint32_t)", 20);
      }
    },
    takeFromClipboard(format) {
      const memory = call("user32", "uintptr_t GetClipboardData(uint32_t)", format);
      const place = memory && call("kernel32", "uintptr_t GlobalLock(uintptr_t)", memory);
      if (!place) return undefined;
      const bytes = Buffer.alloc(Number(call("kernel32", "uintptr_t GlobalSize(uintptr_t)", memory)));
      call("kernel32", "void RtlMoveMemory(void *, uintptr_t, uintptr_t)", bytes, place, bytes.length);
      call("kernel32", "int GlobalUnlock(uintptr_t)", memory);
      return bytes;
    },
    putOnClipboard(format, content) {
      const memory = call("kernel32", "uintptr_t GlobalAlloc(uint32_t, uintptr_t)", 2, content.length);
      const place = call("kernel32", "uintptr_t GlobalLock(uintptr_t)", memory);
      call("kernel32", "void RtlMoveMemory(uintptr_t, void *, uintptr_t)", place, content, content.length);
      call("kernel32", "int GlobalUnlock(uintptr_t)", memory);
      // The memory belongs to the system from then on.
      if (!call("user32", "uintptr_t SetClipboardData(uint32_t, uintptr_t)", format, memory))
        throw new Error("refused");
    },
    text: (address) => koffi.decode(address, "char16_t", -1) as string,
  };
});

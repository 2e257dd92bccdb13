import { standalone } from "@riziro/shared";
import type { Shell } from "../shell-process";

export interface DeskMenuItem {
  /** Absent for a line between others. */
  label?: string;
  /** What is told when the entry is chosen. An entry without one and without others below it is only read. */
  id?: number;
  items?: DeskMenuItem[];
}

/** What the desk is asked to do. */
export type DeskOrder =
  | { kind: "keys"; id: number; modifiers: number; code: number }
  | { kind: "free-keys"; id: number }
  /** The picture has four bytes for each point: blue, green, red, alpha. */
  | { kind: "icon"; title: string; picture: string; side: number }
  | { kind: "menu"; items: DeskMenuItem[] }
  | { kind: "no-icon" }
  /** The window goes out of the taskbar. */
  | { kind: "unlisted"; window: number }
  /** To be told when the person wants to take it out. */
  | { kind: "disk"; root: string };

/** What the desk tells. */
export type DeskNews =
  /** Orders are heard by this window. */
  | { kind: "ready"; window: number }
  | { kind: "keys"; id: number; isTaken: boolean }
  | { kind: "pressed"; id: number }
  /** The person has clicked on the icon, and waits for its menu. */
  | { kind: "clicked" }
  | { kind: "chosen"; id: number }
  /** Any of the disks. Whoever holds files on them has a moment to let go. */
  | { kind: "disk-leaves" };

/**
 * Windows tells keys and clicks only to a window whose program waits for them, which the host cannot do. This is the
 * program of another process. It waits for messages of the system all the time; one of them says that an order stands in
 * its input.
 */
export const runDesk = standalone(function runDesk({ koffi, create, method, ...shell }: Shell): void {
  const fs = process.getBuiltinModule("node:fs");
  const [ORDER, ICON] = [0x8000, 0x8001];
  const call = shell.call as (library: string, declaration: string, ...values: unknown[]) => number;
  const tell = (news: DeskNews) => fs.writeSync(1, `${JSON.stringify(news)}\n`);

  // Otherwise the menu is drawn small, and enlarged.
  call("user32", "int SetProcessDPIAware()");
  const program = call("kernel32", "uintptr_t GetModuleHandleW(void *)", null);
  const taskbarCreated = call("user32", "uint32_t RegisterWindowMessageW(str16)", "TaskbarCreated");
  let icon: Buffer | undefined;
  let input = Buffer.alloc(0);

  function nextOrder(): DeskOrder {
    const bytes = Buffer.alloc(65_536);
    while (!input.includes(10)) input = Buffer.concat([input, bytes.subarray(0, fs.readSync(0, bytes))]);
    const end = input.indexOf(10);
    const order = JSON.parse(input.toString("utf8", 0, end)) as DeskOrder;
    input = input.subarray(end + 1);
    return order;
  }

  const [ADD, CHANGE, REMOVE] = [0, 1, 2];
  const notify = (what: number) => icon && call("shell32", "int Shell_NotifyIconW(uint32_t, void *)", what, icon);

  function showIcon(title: string, picture: Buffer, side: number): void {
    const isNew = icon === undefined;
    const mask = Buffer.alloc((side * side) / 8);
    const create = "uintptr_t CreateIcon(uintptr_t, int, int, uint8_t, uint8_t, void *, void *)";
    icon ??= Buffer.alloc(976);
    icon.writeUInt32LE(icon.length);
    icon.writeBigUInt64LE(BigInt(window), 8);
    icon.writeUInt32LE(1, 16);
    const [hasMessage, hasPicture, hasTitle] = [1, 2, 4];
    icon.writeUInt32LE(hasMessage | hasPicture | hasTitle, 20);
    icon.writeUInt32LE(ICON, 24);
    icon.writeBigUInt64LE(BigInt(call("user32", create, program, side, side, 1, 32, mask, picture)), 32);
    icon.write(`${title.slice(0, 127)}\0`, 40, "utf16le");
    notify(isNew ? ADD : CHANGE);
  }

  function buildMenu(items: readonly DeskMenuItem[]): number {
    const menu = call("user32", "uintptr_t CreatePopupMenu()");
    for (const { label, id, items: inner } of items) {
      const [isGrey, hasItems, isLine] = [1, 0x10, 0x800];
      const kind = label === undefined ? isLine : inner ? hasItems : id === undefined ? isGrey : 0;
      // An ampersand would mark a key.
      const text = (label ?? "").replaceAll("&", "&&");
      const declaration = "int AppendMenuW(uintptr_t, uint32_t, uintptr_t, str16)";
      call("user32", declaration, menu, kind, inner ? buildMenu(inner) : (id ?? 0), text);
    }
    return menu;
  }

  function showMenu(items: readonly DeskMenuItem[]): void {
    const menu = buildMenu(items);
    const pointer = Buffer.alloc(8);
    call("user32", "int GetCursorPos(void *)", pointer);
    const [answers, anyButton] = [0x100, 2];
    const declaration = "int TrackPopupMenu(uintptr_t, uint32_t, int, int, int, uintptr_t, void *)";
    // A menu of a program that is not in front would stay when the person clicks elsewhere.
    call("user32", "int SetForegroundWindow(uintptr_t)", window);
    const [x, y] = [pointer.readInt32LE(0), pointer.readInt32LE(4)];
    const id = call("user32", declaration, menu, answers | anyButton, x, y, 0, window, null);
    call("user32", "int DestroyMenu(uintptr_t)", menu);
    if (id) passOn({ kind: "chosen", id });
  }

  /** Only who was called by the person may come to the front, and may let others do so: the browser with our windows. */
  function passOn(news: DeskNews): void {
    const anybody = 0xffffffff;
    call("user32", "int AllowSetForegroundWindow(uint32_t)", anybody);
    tell(news);
  }

  /** Windows keeps the button of a window that has become one without. */
  function takeOffTaskbar(window: number): void {
    const taskbar = create("56FDF344-FD6D-11D0-958A-006097C9A090", "56FDF342-FD6D-11D0-958A-006097C9A090");
    const [release, begin, deleteButton] = [2, 3, 5];
    try {
      method(taskbar, begin, []);
      method(taskbar, deleteButton, ["uintptr_t"], window);
    } finally {
      method(taskbar, release, []);
    }
  }

  const disks = new Map<number, number>();

  function followDisk(root: string): void {
    const [readsNothing, shared, mustExist, isFolder] = [0x80, 7, 3, 0x2000000];
    const open = "intptr_t CreateFileW(str16, uint32_t, uint32_t, void *, uint32_t, uint32_t, void *)";
    const handle = call("kernel32", open, root, readsNothing, shared, null, mustExist, isFolder, null);
    if (handle === -1) return;
    const wish = Buffer.alloc(56);
    wish.writeUInt32LE(wish.length);
    const byHandle = 6;
    wish.writeUInt32LE(byHandle, 4);
    wish.writeBigInt64LE(BigInt(handle), 16);
    const declaration = "uintptr_t RegisterDeviceNotificationW(uintptr_t, void *, uint32_t)";
    disks.set(handle, call("user32", declaration, window, wish, 0));
  }

  /** The disk goes when nobody holds it any more, and this process holds all that it follows. */
  function letGoOfDisks(): void {
    for (const [handle, notification] of disks) {
      call("user32", "int UnregisterDeviceNotification(uintptr_t)", notification);
      call("kernel32", "int CloseHandle(intptr_t)", handle);
    }
    disks.clear();
    tell({ kind: "disk-leaves" });
    const longEnough = 1_000;
    call("kernel32", "void Sleep(uint32_t)", longEnough);
  }

  function obey(order: DeskOrder): void {
    if (order.kind === "keys") {
      const { id, modifiers, code } = order;
      const onlyOnce = 0x4000;
      const declaration = "int RegisterHotKey(uintptr_t, int, uint32_t, uint32_t)";
      const isTaken = call("user32", declaration, window, id, modifiers | onlyOnce, code) === 0;
      tell({ kind: "keys", id, isTaken });
    } else if (order.kind === "free-keys") call("user32", "int UnregisterHotKey(uintptr_t, int)", window, order.id);
    else if (order.kind === "icon") showIcon(order.title, Buffer.from(order.picture, "base64"), order.side);
    else if (order.kind === "menu") showMenu(order.items);
    else if (order.kind === "disk") followDisk(order.root);
    else if (order.kind === "unlisted") takeOffTaskbar(order.window);
    else {
      notify(REMOVE);
      icon = undefined;
    }
  }

  function hear(target: number, message: number, first: number, second: number): number {
    const [keys, leftButton, rightButton] = [0x312, 0x202, 0x205];
    const [deviceChange, wantsToLeave] = [0x219, 0x8001];
    if (message === ORDER) {
      try {
        obey(nextOrder());
      } catch (error) {
        // The next one may go better. The host shows these words when this process ends.
        console.error(error);
      }
    } else if (message === keys) passOn({ kind: "pressed", id: first });
    else if (message === ICON && (second === leftButton || second === rightButton)) tell({ kind: "clicked" });
    else if (message === deviceChange && first === wantsToLeave && disks.size > 0) {
      letGoOfDisks();
      const mayLeave = 1;
      return mayLeave;
    }
    // The taskbar has begun anew, and has forgotten its icons.
    else if (message === taskbarCreated) notify(ADD);
    else {
      const declaration = "intptr_t DefWindowProcW(uintptr_t, uint32_t, uintptr_t, intptr_t)";
      return call("user32", declaration, target, message, first, second);
    }
    return 0;
  }

  const Procedure = koffi.pointer(koffi.proto("intptr_t Procedure(uintptr_t, uint32_t, uintptr_t, intptr_t)"));
  const WindowClass = koffi.struct({
    style: "uint32_t",
    procedure: Procedure,
    more: koffi.array("int", 2),
    program: "uintptr_t",
    looks: koffi.array("uintptr_t", 4),
    name: "str16",
  });
  const register = koffi.load("user32.dll").func("RegisterClassW", "uint16_t", [koffi.pointer(WindowClass)]);
  const name = "RiziroDesk";
  const procedure = koffi.register(hear, Procedure);
  register({ style: 0, procedure, more: [0, 0], program, looks: [0, 0, 0, 0], name });
  const createWindow =
    "uintptr_t CreateWindowExW(uint32_t, str16, str16, uint32_t, int, int, int, int, uintptr_t, void *, uintptr_t, void *)";
  const window = call("user32", createWindow, 0, name, "Riziro", 0, 0, 0, 0, 0, 0, null, program, null);
  if (!window) throw new Error("no window");
  tell({ kind: "ready", window });

  const message = Buffer.alloc(48);
  while (call("user32", "int GetMessageW(void *, uintptr_t, uint32_t, uint32_t)", message, 0, 0, 0) > 0) {
    call("user32", "intptr_t DispatchMessageW(void *)", message);
  }
});

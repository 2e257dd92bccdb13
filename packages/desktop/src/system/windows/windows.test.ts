/*
 * Checks the desktop's Windows side in two layers. The first three tests compare plain results
 * (command lines, registry values, filter patterns), while the block after them runs only on win32
 * and asks the real system. There the tests take the user's place: they find a window by its class
 * and title and send it messages while the promise of the tested function is still open. Steps
 * within a test build on each other, since the clipboard, the registered keys, the window handle
 * and the key files carry over from one step to the next.
 */
import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import path from "node:path";
import type * as Koffi from "koffi";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { applicationIcon } from "../../icon";
import { takeSteps } from "../keychain";
import { windowsClipboard } from "./clipboard";
import { dataProtection } from "./data-protection";
import { startProcess } from "../../processes";
import { systemFunctions } from "../../processes/windows/library";
import { followDisksOf } from "./desk/disks";
import { registerShortcut } from "./desk/shortcuts";
import { showTray } from "./desk/tray";
import { patternsOf, windowsDialogs } from "./dialogs";
import { windowsOfWindows } from "./floating-windows";
import { moveToTrash } from "./files";
import { registryValues } from "./launcher";
import { pasteText } from "./paste";
import { commandLine } from "./run-key";

// Every argument is quoted, and a backslash is doubled only where a quote follows. The last
// backslash of `a\` would otherwise escape the closing quote, while the one in `C:\Program Files`
// stays single. The empty argument keeps its pair of quotes, or it would be lost.
test.each([
  [["C:\\Program Files\\riziro.exe", "--hidden"], String.raw`"C:\Program Files\riziro.exe" "--hidden"`],
  [["a\\", 'b\\"c', ""], String.raw`"a\\" "b\\\"c" ""`],
])("a command line is split into the same arguments again", (startCommand, expected) => {
  expect(commandLine(startCommand)).toBe(expected);
});

test("links and packages are opened by the program itself, each as one argument", () => {
  const values = registryValues([
    "C:\\Program Files\\Riziro\\bin\\riziro.exe",
    "C:\\Program Files\\Riziro\\starter.mjs",
  ]);
  // The shell puts the link or the path in the place of `%1`; the quotes keep it one argument when
  // it holds spaces.
  const open = String.raw`"C:\Program Files\Riziro\bin\riziro.exe" "C:\Program Files\Riziro\starter.mjs" "%1"`;
  // Each value is a triple of key, name and content. Comparing the whole list proves that exactly
  // these two keys carry the command, in this order.
  const opened = values.filter(([, , value]) => value === open).map(([key]) => key);
  expect(opened).toEqual(["riziro\\shell\\open\\command", "Riziro.Package\\shell\\open\\command"]);
  // An empty name is the default value of a registry key. It ties the file ending to the class
  // whose open command was checked above.
  expect(values).toContainEqual([".riziro-backup", "", "Riziro.Package"]);
});

test("file filters", () => {
  const filters = [
    { name: "图片", extensions: ["png", "jpg"] },
    { name: "所有文件", extensions: ["*"] },
  ];
  expect(patternsOf(filters).map(({ patterns }) => patterns)).toEqual(["*.png;*.jpg", "*.*"]);
});

/** A window such as browsers have. The text of this function is the program of another process. */
function showBrowserWindow(koffi: typeof Koffi): void {
  // Since only the source text of this function travels, it may use its parameter and Node's
  // globals, but nothing that this module imports or declares.
  const [user, kernel] = [koffi.load("user32.dll"), koffi.load("kernel32.dll")];
  const library = kernel.func("uintptr_t GetModuleHandleW(str16)")("user32.dll") as number;
  // The window class as 64-bit Windows lays it out: the procedure's address goes to offset 8 and
  // the address of the name to 64. All other fields stay zero.
  const looks = Buffer.alloc(72);
  // The window procedure is the system's own, taken by address, so no JavaScript function has to
  // serve as a callback.
  const procedure = kernel.func("uintptr_t GetProcAddress(uintptr_t, str)")(library, "DefWindowProcW") as number;
  looks.writeBigUInt64LE(BigInt(procedure), 8);
  // A bare address is handed over, so the string must bring its own terminating zero.
  const name = Buffer.from("Chrome_WidgetWin_1\0", "utf16le");
  looks.writeBigUInt64LE(koffi.address(name), 64);
  user.func("uint16_t RegisterClassW(void *)")(looks);
  const isVisible = 0x10000000;
  user.func(
    "uintptr_t CreateWindowExW(uint32_t, str16, str16, uint32_t, int, int, int, int, void *, void *, void *, void *)",
  )(0, "Chrome_WidgetWin_1", "浮窗", isVisible, 100, 100, 300, 200, null, null, null, null);
  const message = Buffer.alloc(48);
  // Keeps the process and its window alive: GetMessageW waits for the next message, and gives 0
  // only when the loop is told to quit.
  while (user.func("int GetMessageW(void *, uintptr_t, uint32_t, uint32_t)")(message, 0, 0, 0)) {
    user.func("intptr_t DispatchMessageW(void *)")(message);
  }
}

describe.runIf(process.platform === "win32")("asked of the system", () => {
  const user = systemFunctions("user32.dll", {
    FindWindowW: "uintptr_t FindWindowW(str16, str16)",
    GetWindowLongPtrW: "intptr_t GetWindowLongPtrW(uintptr_t, int)",
    GetWindowThreadProcessId: "uint32_t GetWindowThreadProcessId(uintptr_t, void *)",
    PostMessageW: "int PostMessageW(uintptr_t, uint32_t, uintptr_t, intptr_t)",
    SendMessageW: "intptr_t SendMessageW(uintptr_t, uint32_t, uintptr_t, intptr_t)",
  });
  const OK = [0x111, 1] as const;
  // Must be called while the dialog's promise is still open, for it waits up to a minute for that
  // dialog to appear. FindWindowW gives 0 until then, which makes waitUntil try again. Posting
  // returns at once, without waiting for the dialog to react.
  const press = async (title: string, [message, button]: readonly [number, number]) => {
    const window = await vi.waitUntil(() => user.FindWindowW("#32770", title), 60_000);
    user.PostMessageW(window, message, button, 0);
  };

  test(
    "a file is chosen and saved in folders of any name, and a question is answered",
    { timeout: 200_000 },
    async () => {
      // The name has spaces and Chinese characters, so a path that is split or wrongly encoded on
      // its way to the dialog would come back different.
      const folder = mkdtempSync(path.join(tmpdir(), "李 小龙 "));
      const suggestedPath = path.join(folder, "报告 & 1.md");
      // Not awaited yet: the promise settles only after the button is pressed on the next line,
      // and waiting here would never end.
      const saved = windowsDialogs.saveFile({ title: "存到哪里", suggestedPath });
      await press("存到哪里", OK);
      expect(await saved).toBe(suggestedPath);

      const question = { kind: "warning", title: "还有工作", text: "“周报”还在运行" } as const;
      const answer = windowsDialogs.showMessage({ ...question, buttons: ["退出", "等它", "留下"] });
      // The window is found by the program's name, not by the title of the question. Button 101
      // has to come back as 1, the index of the second of the three buttons.
      await press("Riziro", [0x466, 101]);
      expect(await answer).toBe(1);
      rmSync(folder, { recursive: true });
    },
  );

  test("system-wide keys, the icon with its menu, and a disk that is to leave", { timeout: 200_000 }, async () => {
    const pressed = vi.fn();
    const release = await registerShortcut("Ctrl+Shift+F9", pressed);
    // A combination that is taken gives undefined instead of an error.
    expect(await registerShortcut("Ctrl+Shift+F9", () => {})).toBeUndefined();
    // This one window receives the messages for keys, icon and disks, so its handle serves until
    // its process is ended below.
    const window = user.FindWindowW("RiziroDesk", "Riziro");
    const [hotKey, icon, rightButton] = [0x312, 0x8001, 0x205];
    user.PostMessageW(window, hotKey, 1, 0);
    await vi.waitFor(() => expect(pressed).toHaveBeenCalledOnce());
    // Without the release, the next registration of the same keys would be refused like the one
    // above.
    release!();
    const again = vi.fn();
    expect(await registerShortcut("Ctrl+Shift+F9", again)).toBeTypeOf("function");

    const run = vi.fn();
    // A function, so that the entries are asked for when the menu is opened, not when the icon is
    // shown.
    const menu = vi.fn(() => [{ label: "运行中" }, "separator", { label: "周报 & 总结", run }] as const);
    const tray = await showTray({ title: "Riziro", menu, onActivate() {} });
    user.PostMessageW(window, icon, 0, rightButton);
    await vi.waitFor(() => expect(menu).toHaveBeenCalledOnce());
    // The menu opens a moment later.
    await new Promise((resolve) => setTimeout(resolve, 3_000));
    const [down, enter] = [
      [0x100, 0x28],
      [0x102, 0x0d],
    ] as const;
    // Two steps down and Enter have to end on the last entry, the only one with a `run`; a plain
    // label and a separator stand above it.
    for (const [message, key] of [down, down, enter]) user.PostMessageW(window, message, key, 0);
    await vi.waitFor(() => expect(run).toHaveBeenCalledOnce());
    tray.hide();

    // Wine's Z: is the whole of this machine's disk.
    const letGo = vi.fn();
    await followDisksOf(["Z:\\tmp"], letGo);
    await new Promise((resolve) => setTimeout(resolve, 3_000));
    const [deviceChange, wantsToLeave] = [0x219, 0x8001];
    // Sent, not posted, because the reply is what counts: PostMessageW would only tell that the
    // message was queued.
    expect(await user.SendMessageW.inThread(window, deviceChange, wantsToLeave, 0)).toBe(1);
    await vi.waitFor(() => expect(letGo).toHaveBeenCalledOnce());

    // Whoever has ended the process that waits for all this: the keys are there again.
    const owner = Buffer.alloc(4);
    // Fills the buffer with the id of the process that owns the window, a 32-bit number.
    user.GetWindowThreadProcessId(window, owner);
    process.kill(owner.readUInt32LE());
    await vi.waitFor(
      () => {
        // The window is looked up anew on each try, since the old handle ended with its process.
        // The number 3 belongs to `again`, from the third call of registerShortcut; the first
        // answered to 1. Several tries may get through, so the check does not ask for exactly one
        // call.
        user.PostMessageW(user.FindWindowW("RiziroDesk", "Riziro"), hotKey, 3, 0);
        expect(again).toHaveBeenCalled();
      },
      { timeout: 60_000, interval: 1_000 },
    );
  });

  test("a small window of our browser stands above others, and lets clicks through", { timeout: 100_000 }, async () => {
    // An absolute path, for a program given as text has no file of its own from which to look up
    // packages. JSON quoting also escapes the backslashes.
    const koffi = JSON.stringify(createRequire(import.meta.url).resolve("koffi"));
    const text = `(${showBrowserWindow.toString()})(require(${koffi}))`;
    const browser = await startProcess(process.execPath, ["--eval", text]);
    // The browser's message loop does not end by itself, so it is stopped even when an expectation
    // fails.
    onTestFinished(() => browser.stop());
    const window = await vi.waitUntil(() => user.FindWindowW("Chrome_WidgetWin_1", "浮窗"), 60_000);
    const floating = await windowsOfWindows.float(window);
    await floating.letClicksThrough(true);
    const manner = () => user.GetWindowLongPtrW(window, -20);
    const [isAbove, letsClicksThrough, isTool] = [0x8, 0x20, 0x80];
    // The three flags make 8 + 32 + 128 = 168. The mask leaves out all higher bits, which may hold
    // other styles.
    await vi.waitFor(() => expect(manner() & 0xff).toBe(isAbove | letsClicksThrough | isTool));
    await floating.letClicksThrough(false);
    // Read without waiting: once the promise is fulfilled, the flag has to be gone already.
    expect(manner() & letsClicksThrough).toBe(0);
  });

  test("the clipboard, the bin and the master key", { timeout: 200_000 }, async () => {
    const folder = mkdtempSync(path.join(tmpdir(), "李 小龙 "));
    // Both folders are redirected before a key is asked for, so the test does not touch the key of
    // whoever runs it.
    vi.stubEnv("APPDATA", path.join(folder, "Roaming"));
    vi.stubEnv("LOCALAPPDATA", path.join(folder, "Local"));
    // The clef takes two UTF-16 units and the line ends in CR LF; both have to survive unchanged.
    const text = "剪贴板 & 𝄞\r\n二";
    await windowsClipboard.writeText(text);
    expect(await windowsClipboard.readText()).toBe(text);
    await pasteText("说的话");
    // Pasting must give back what was on the clipboard before, not leave the pasted words there.
    expect(await windowsClipboard.readText()).toBe(text);
    await windowsClipboard.writeImage(applicationIcon);
    await pasteText("说的话");
    // With a picture on the clipboard there is no text to read, so the pasted words have not
    // stayed behind.
    expect(await windowsClipboard.readText()).toBe("");

    writeFileSync(path.join(folder, "旧 的.txt"), "");
    await moveToTrash(path.join(folder, "旧 的.txt"));
    // This has to come before the master key is asked for, which creates a folder in here.
    expect(readdirSync(folder)).toEqual([]);

    const ask = () => takeSteps(dataProtection.masterKey(false), new AbortController().signal);
    const key = Buffer.from(await ask());
    expect(Buffer.from(await ask())).toEqual(key);
    const kept = Buffer.from(readFileSync(path.join(folder, "Roaming/Riziro/master-key"), "utf8"), "base64");
    // The kept bytes are longer than the key and do not contain it, so it is not stored in plain
    // form.
    expect([kept.length > key.length, kept.includes(key)]).toEqual([true, false]);

    // An earlier version kept it there. Then a key of another computer comes along.
    renameSync(path.join(folder, "Roaming"), path.join(folder, "Local"));
    vi.stubEnv("LOCALAPPDATA", path.join(folder, "Other"));
    // With Roaming moved away and Local pointing to a folder that does not exist, no earlier key
    // is found, and a new one is made.
    expect(Buffer.from(await ask())).not.toEqual(key);
    vi.stubEnv("LOCALAPPDATA", path.join(folder, "Local"));
    // The first key, found in Local again, has to win over the one made a moment ago.
    expect(Buffer.from(await ask())).toEqual(key);
    rmSync(folder, { recursive: true });
  });
});

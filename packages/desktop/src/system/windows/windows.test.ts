import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { describe, expect, test, vi } from "vitest";
import { takeSteps } from "../keychain";
import { windowsClipboard } from "./clipboard";
import { dataProtection } from "./data-protection";
import { systemFunctions } from "../../processes/windows/library";
import { patternsOf, windowsDialogs } from "./dialogs";
import { moveToTrash } from "./files";
import { registryValues } from "./launcher";
import { commandLine } from "./run-key";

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
  const open = String.raw`"C:\Program Files\Riziro\bin\riziro.exe" "C:\Program Files\Riziro\starter.mjs" "%1"`;
  const opened = values.filter(([, , value]) => value === open).map(([key]) => key);
  expect(opened).toEqual(["riziro\\shell\\open\\command", "Riziro.Package\\shell\\open\\command"]);
  expect(values).toContainEqual([".riziro-backup", "", "Riziro.Package"]);
});

test("file filters", () => {
  const filters = [
    { name: "图片", extensions: ["png", "jpg"] },
    { name: "所有文件", extensions: ["*"] },
  ];
  expect(patternsOf(filters).map(({ patterns }) => patterns)).toEqual(["*.png;*.jpg", "*.*"]);
});

describe.runIf(process.platform === "win32")("asked of the system", () => {
  const user = systemFunctions("user32.dll", {
    FindWindowW: "uintptr_t FindWindowW(str16, str16)",
    PostMessageW: "int PostMessageW(uintptr_t, uint32_t, uintptr_t, intptr_t)",
  });
  const OK = [0x111, 1] as const;
  const press = async (title: string, [message, button]: readonly [number, number]) => {
    const window = await vi.waitUntil(() => user.FindWindowW("#32770", title), 60_000);
    user.PostMessageW(window, message, button, 0);
  };

  test(
    "a file is chosen and saved in folders of any name, and a question is answered",
    { timeout: 200_000 },
    async () => {
      const folder = mkdtempSync(path.join(tmpdir(), "李 小龙 "));
      const suggestedPath = path.join(folder, "报告 & 1.md");
      const saved = windowsDialogs.saveFile({ title: "存到哪里", suggestedPath });
      await press("存到哪里", OK);
      expect(await saved).toBe(suggestedPath);

      const question = { kind: "warning", title: "还有工作", text: "“周报”还在运行" } as const;
      const answer = windowsDialogs.showMessage({ ...question, buttons: ["退出", "等它", "留下"] });
      await press("Riziro", [0x466, 101]);
      expect(await answer).toBe(1);
      rmSync(folder, { recursive: true });
    },
  );

  test("the clipboard, the bin and the master key", { timeout: 200_000 }, async () => {
    const folder = mkdtempSync(path.join(tmpdir(), "李 小龙 "));
    vi.stubEnv("APPDATA", path.join(folder, "Roaming"));
    vi.stubEnv("LOCALAPPDATA", path.join(folder, "Local"));
    const text = "剪贴板 & 𝄞\r\n二";
    await windowsClipboard.writeText(text);
    expect(await windowsClipboard.readText()).toBe(text);

    writeFileSync(path.join(folder, "旧 的.txt"), "");
    await moveToTrash(path.join(folder, "旧 的.txt"));
    expect(readdirSync(folder)).toEqual([]);

    const ask = () => takeSteps(dataProtection.masterKey(false), new AbortController().signal);
    const key = Buffer.from(await ask());
    expect(Buffer.from(await ask())).toEqual(key);
    const kept = Buffer.from(readFileSync(path.join(folder, "Roaming/Riziro/master-key"), "utf8"), "base64");
    expect([kept.length > key.length, kept.includes(key)]).toEqual([true, false]);

    // An earlier version kept it there. Then a key of another computer comes along.
    renameSync(path.join(folder, "Roaming"), path.join(folder, "Local"));
    vi.stubEnv("LOCALAPPDATA", path.join(folder, "Other"));
    expect(Buffer.from(await ask())).not.toEqual(key);
    vi.stubEnv("LOCALAPPDATA", path.join(folder, "Local"));
    expect(Buffer.from(await ask())).toEqual(key);
    rmSync(folder, { recursive: true });
  });
});

import path from "node:path";
import { describe, expect, test, vi } from "vitest";
import { useFakePrograms } from "../fake-programs";
import { takeSteps } from "../keychain";
import { dataProtection } from "./data-protection";
import { filterText, windowsDialogs } from "./dialogs";
import { registryValues } from "./launcher";
import { commandLine } from "./run-key";
import { callAndWait } from "../../processes/windows/library";

vi.mock(import("../../processes/windows/library"), async (original) => ({
  ...(await original()),
  callAndWait: vi.fn<typeof callAndWait>(),
}));

describe.skipIf(process.platform === "win32")("with a stand-in for PowerShell", () => {
  const programs = useFakePrograms();

  const powershell = (answer: string) => `
    const request = JSON.parse(process.env.RIZIRO_REQUEST);
    const script = Buffer.from(args.at(-1), "base64").toString("utf16le");
    const json = JSON.stringify({ answer: ${answer} });
    process.stdout.write(Buffer.from(json).toString("base64"));`;

  test("a message reaches the script beside its text, the chosen button comes back", async () => {
    const text = `'; Remove-Item $HOME "引号"\n第二行`;
    programs.install("powershell", powershell(`request.text.length + (script.includes("引号") ? 1000 : 0)`));
    const options = { kind: "info", title: "标题", text } as const;
    expect(await windowsDialogs.showMessage(options)).toBe(text.length);
    expect(programs.calls()[0]!.args.slice(0, -1)).toEqual([
      "-NoLogo",
      "-NoProfile",
      "-NonInteractive",
      "-STA",
      "-ExecutionPolicy",
      "Bypass",
      "-EncodedCommand",
    ]);
  });

  test("where PowerShell is forbidden, the system's own box asks, and says what its buttons mean", async () => {
    programs.install("powershell", "process.exit(1)");
    vi.mocked(callAndWait).mockResolvedValueOnce(2);
    const question = { kind: "warning", title: "标题", text: "还有工作", defaultButton: 1 } as const;
    expect(await windowsDialogs.showMessage({ ...question, buttons: ["中断并退出", "继续工作"] })).toBe(1);
    const words = "还有工作\n\n确定：中断并退出\n取消：继续工作";
    expect(vi.mocked(callAndWait).mock.lastCall).toEqual(expect.arrayContaining([words, "标题"]));
    vi.mocked(callAndWait).mockRejectedValueOnce(new Error("no screen"));
    expect(await windowsDialogs.showMessage({ ...question, buttons: ["退出", "留下"], unshownButton: 0 })).toBe(0);
  });

  test("the master key lies on the disk only as the system encrypted it", async () => {
    vi.stubEnv("LOCALAPPDATA", path.join(programs.folder(), "数据"));
    programs.install("powershell", powershell(`[...request.bytes].reverse().join("")`));
    const key = await takeSteps(dataProtection.masterKey(false), new AbortController().signal);
    expect(await takeSteps(dataProtection.masterKey(false), new AbortController().signal)).toEqual(key);
    expect(programs.calls()).toHaveLength(2);
    const commandLines = JSON.stringify(programs.calls().map(({ args }) => args));
    expect(commandLines).not.toContain(Buffer.from(key).toString("base64"));
  });
});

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
    { name: "图片|照片", extensions: ["png", "jpg"] },
    { name: "所有文件", extensions: ["*"] },
  ];
  expect(filterText(filters)).toBe("图片 照片|*.png;*.jpg|所有文件|*.*");
  expect(filterText()).toBe("");
});

/*
 * Asks isEmptyStandIn about paths of macOS and Windows with the platform and the answers of the
 * system passed in, so neither system is needed.
 */
import { expect, test } from "vitest";
import { isEmptyStandIn } from "./stand-ins";

test("a Mac's stand-in for git is no git until the developer tools are there", () => {
  const isEmpty = (file: string, folder: string, platform: NodeJS.Platform = "darwin") =>
    isEmptyStandIn(file, platform, { developerFolder: () => folder, targetOf: () => "" });
  expect(isEmpty("/usr/bin/git", "")).toBe(true);
  // A developer folder that is chosen but no longer exists counts like none.
  expect(isEmpty("/usr/bin/python3", "/Applications/Xcode-gone.app/Contents/Developer")).toBe(true);
  expect(isEmpty("/opt/homebrew/bin/git", "")).toBe(false);
  expect(isEmpty("/usr/bin/ssh", "")).toBe(false);
  expect(isEmpty("/usr/bin/git", "", "linux")).toBe(false);
  // Has to stay the last question for macOS: once a folder exists, the module remembers it, and
  // each later call for "darwin" returns false.
  expect(isEmpty("/usr/bin/git", import.meta.dirname)).toBe(false);
});

test("Windows' python that only opens the Store is no Python, and one from there is", () => {
  const store = "C:\\Program Files\\WindowsApps\\";
  const isEmpty = (file: string, target: string) =>
    isEmptyStandIn(file, "win32", { developerFolder: () => "", targetOf: () => target });
  const alias = "C:\\Users\\王小明\\AppData\\Local\\Microsoft\\WindowsApps\\python3.exe";
  const redirector = `${store}Microsoft.DesktopAppInstaller_1.24.25200.0_x64__8wekyb3d8bbwe\\AppInstallerPythonRedirector.exe`;
  expect(isEmpty(alias, redirector)).toBe(true);
  const python = `${store}PythonSoftwareFoundation.Python.3.12_3.12.2800.0_x64__qbz5n2kfra8p0\\python3.12.exe`;
  // The same alias as before; only the target of the link decides.
  expect(isEmpty(alias, python)).toBe(false);
  expect(isEmpty("C:\\Python312\\python.exe", "")).toBe(false);
});

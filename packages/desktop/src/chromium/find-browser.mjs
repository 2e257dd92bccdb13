import { accessSync, constants, statSync } from "node:fs";
import path from "node:path";

// Plain JavaScript without dependencies: the set-up asks too, before anything is installed.

/** Browsers that update themselves come first; they are the newest on most machines. */
const programs = {
  linux: [
    "google-chrome-stable",
    "google-chrome",
    "microsoft-edge-stable",
    "microsoft-edge",
    "chromium",
    "chromium-browser",
  ],
  darwin: [
    "Google Chrome.app/Contents/MacOS/Google Chrome",
    "Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
    "Chromium.app/Contents/MacOS/Chromium",
  ],
  win32: [
    "Google\\Chrome\\Application\\chrome.exe",
    "Microsoft\\Edge\\Application\\msedge.exe",
    "Chromium\\Application\\chrome.exe",
  ],
};

/** Finds the browser that draws the application's windows. Its types are in find-browser.d.mts. */
export function findBrowser({ platform = process.platform, environment = process.env } = {}) {
  const chosen = environment.RIZIRO_BROWSER;
  if (chosen) {
    return isProgram(chosen) ? { path: chosen } : { problem: `RIZIRO_BROWSER 指定的浏览器不存在或无法运行：${chosen}` };
  }
  const system = platform === "darwin" || platform === "win32" ? platform : "linux";
  for (const program of programs[system]) {
    for (const folder of folders(system, environment)) {
      const candidate = path.join(folder, program);
      if (isProgram(candidate)) return { path: candidate };
    }
  }
  return {
    problem:
      "没有找到可用的浏览器。Riziro 的窗口需要 Chrome、Edge 或 Chromium：请安装其中之一，或用环境变量 RIZIRO_BROWSER 指定浏览器程序的路径。",
  };
}

function folders(system, environment) {
  const { HOME, PATH, ProgramFiles, LOCALAPPDATA } = environment;
  const candidates = {
    linux: PATH?.split(":") ?? [],
    darwin: ["/Applications", HOME && path.join(HOME, "Applications")],
    win32: [ProgramFiles, environment["ProgramFiles(x86)"], LOCALAPPDATA],
  };
  // A relative entry would let the current folder decide which program runs.
  return candidates[system].filter((folder) => folder !== undefined && path.isAbsolute(folder));
}

function isProgram(file) {
  try {
    accessSync(file, constants.X_OK);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}

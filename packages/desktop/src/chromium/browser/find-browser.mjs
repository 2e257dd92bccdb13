import { spawnSync } from "node:child_process";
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
export function findBrowser({
  platform = process.platform,
  environment = process.env,
  ownBrowser = browserForLinks,
} = {}) {
  const chosen = environment.RIZIRO_BROWSER;
  if (chosen) {
    return isProgram(chosen) ? { path: chosen } : { problem: `RIZIRO_BROWSER 指定的浏览器不存在或无法运行：${chosen}` };
  }
  const system = platform === "darwin" || platform === "win32" ? platform : "linux";
  const places = folders(system, environment);
  const found = programs[system].flatMap((program) =>
    places.map((folder) => path.join(folder, program)).filter(isProgram),
  );
  if (system === "darwin" && found.length > 1) {
    // On macOS two programs that are the same take each other's links and clicks.
    const own = `/${path.basename(ownBrowser())}/`;
    return { path: found.find((program) => !program.includes(own)) ?? found[0] };
  }
  if (found.length > 0) return { path: found[0] };
  return {
    problem:
      "没有找到可用的浏览器。Riziro 的窗口需要 Chrome、Edge 或 Chromium：请安装其中之一，或用环境变量 RIZIRO_BROWSER 指定浏览器程序的路径。",
  };
}

/** The application that macOS opens links with. */
function browserForLinks() {
  const script =
    'ObjC.import("AppKit"); $.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL($.NSURL.URLWithString("https://localhost")).path.js';
  return (
    spawnSync("/usr/bin/osascript", ["-l", "JavaScript", "-e", script], {
      encoding: "utf8",
      timeout: 5_000,
    }).stdout?.trim() ?? ""
  );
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

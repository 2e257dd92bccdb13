import { readFileSync } from "node:fs";
import path from "node:path";
import { projectFolder } from "./project.mjs";
import { run } from "./run.mjs";

/** npm keeps a lock file of what it installed; everything that ours names for this system must stand there. */
function areInstalled() {
  const wanted = readPackages("package-lock.json");
  const installed = readPackages("node_modules/.package-lock.json");
  if (!installed) return false;
  return Object.entries(wanted).every(([place, { version, integrity, optional }]) => {
    if (!place.includes("node_modules/")) return true;
    const found = installed[place];
    return found ? found.version === version && found.integrity === integrity : optional === true;
  });
}

function readPackages(file) {
  try {
    return JSON.parse(readFileSync(path.join(projectFolder, file), "utf8")).packages;
  } catch (error) {
    if (error.code === "ENOENT") return undefined;
    throw error;
  }
}

/** `npm ci` begins by removing node_modules, and Windows does not let a running program be removed. */
const wouldRemoveItself = process.platform === "win32" && process.execPath.startsWith(projectFolder);

export const dependencies = {
  isDone: areInstalled,
  notice: "正在安装依赖，第一次大约需要一分钟……",
  run: () =>
    run("npm", [wouldRemoveItself ? "install" : "ci", "--no-audit", "--no-fund"], {
      failure: "安装依赖失败。请检查网络后重试；若仍然失败，请删除 node_modules 文件夹再试。",
    }),
};

import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { projectFolder } from "./project.mjs";
import { run } from "./run.mjs";

const sources = ["src", "packages", "shipped", "tools/build", "vite.config.ts", "package-lock.json"];
const stampFile = path.join(projectFolder, "dist/sources.txt");

/** One value for the names, sizes and times of all sources: it changes with every edit, move and deletion. */
function fingerprint() {
  const hash = createHash("sha256");
  const visit = (place) => {
    const status = statSync(place, { throwIfNoEntry: false });
    if (!status) return;
    if (!status.isDirectory()) {
      hash.update(`${place} ${status.size} ${status.mtimeMs}\n`);
      return;
    }
    for (const name of readdirSync(place).sort()) {
      if (name !== "node_modules" && !name.includes(".test.")) visit(path.join(place, name));
    }
  };
  for (const source of sources) visit(path.join(projectFolder, source));
  return hash.digest("hex");
}

function isCurrent() {
  try {
    return readFileSync(stampFile, "utf8") === fingerprint();
  } catch {
    return false;
  }
}

export const build = {
  isDone: isCurrent,
  notice: "正在构建……",
  run: async () => {
    const built = fingerprint();
    rmSync(stampFile, { force: true });
    // In a process of its own: the build tools change the environment and keep their memory.
    await run(process.execPath, ["tools/build/build.mjs"], { failure: "构建失败，原因见上。" });
    mkdirSync(path.dirname(stampFile), { recursive: true });
    writeFileSync(stampFile, built);
  },
};

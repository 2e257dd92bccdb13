import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { documentReaderBundle, hostBundle, terminalRuntimeBundle } from "../build/bundles.mjs";
import { projectFolder } from "../setup/project.mjs";

interface Manifest {
  dependencies?: Record<string, string>;
  optionalDependencies?: Record<string, string>;
  peerDependencies?: Record<string, string>;
}

const readManifest = (folder: string) =>
  JSON.parse(readFileSync(path.join(folder, "package.json"), "utf8")) as Manifest;

/**
 * The folders of the libraries that the built program does not contain, with all that these need, as they are installed
 * here. Paths from the project's folder.
 */
export function collectLibraries(): string[] {
  const bundles = [hostBundle(), documentReaderBundle(), terminalRuntimeBundle()];
  // The one for functions of the system is looked up where one is called.
  const outside = [...bundles.flatMap(({ external = [] }) => external), "koffi"];
  const isOutside = (name: string) => outside.some((each) => path.matchesGlob(name, each));
  const found = new Set<string>();

  function add(name: string, from: string): void {
    const folder = findInstalled(name, from);
    if (!folder || found.has(folder)) return;
    found.add(folder);
    const { dependencies, optionalDependencies, peerDependencies } = readManifest(folder);
    for (const each of Object.keys({ ...dependencies, ...optionalDependencies, ...peerDependencies }))
      add(each, folder);
  }
  for (const name of Object.keys(readManifest(projectFolder).dependencies!)) {
    if (isOutside(name)) add(name, projectFolder);
  }
  return Array.from(found, (folder) => path.relative(projectFolder, folder));
}

/** As Node.js looks for it. What is missing belongs to another system. */
function findInstalled(name: string, from: string): string | undefined {
  for (let folder = from; folder.startsWith(projectFolder); folder = path.dirname(folder)) {
    const place = path.join(folder, "node_modules", name);
    if (existsSync(path.join(place, "package.json"))) return place;
  }
}

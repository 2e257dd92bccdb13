import { existsSync, readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { bundlesBesideHost, hostBundle } from "../build/bundles.mjs";
import { projectFolder } from "../setup/project.mjs";

interface Manifest {
  name: string;
  version: string;
  license?: string;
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
  const bundles = [hostBundle(), ...bundlesBesideHost()];
  // The one for functions of the system is looked up where one is called.
  const outside = [...bundles.flatMap(({ external = [] }) => external), "koffi"];
  return installed((name) => outside.some((each) => path.matchesGlob(name, each)));
}

/** What the built program contains: the terms of the libraries that are in no folder of their own. */
export function licensesWithin(): string {
  const outside = new Set(collectLibraries());
  const within = installed(() => true).filter((library) => !outside.has(library) && !library.includes("@types"));
  return within.sort().map(licenseOf).join("\n\n");
}

function licenseOf(library: string): string {
  const folder = path.join(projectFolder, library);
  const { name, version, license } = readManifest(folder);
  const files = readdirSync(folder).filter((file) =>
    /^(licen[cs]e|copying|notice)([.-][^.]*)?(\.(md|txt))?$/i.test(file),
  );
  const texts = files.map((file) => readFileSync(path.join(folder, file), "utf8").trim());
  const title = `## ${name} ${version}${license ? ` (${license})` : ""}`;
  return [title, ...texts].join("\n\n");
}

/** Of those that the project names, with all that these need. */
function installed(isWanted: (name: string) => boolean): string[] {
  const found = new Set<string>();

  function add(name: string, from: string): void {
    const folder = findInstalled(name, from);
    if (!folder || found.has(folder)) return;
    found.add(folder);
    const { dependencies, optionalDependencies, peerDependencies } = readManifest(folder);
    for (const each of Object.keys({ ...dependencies, ...optionalDependencies, ...peerDependencies }))
      add(each, folder);
  }
  for (const name of Object.keys(readManifest(projectFolder).dependencies!))
    if (isWanted(name)) add(name, projectFolder);
  return Array.from(found, (folder) => path.relative(projectFolder, folder));
}

/** As Node.js looks for it. What is missing belongs to another system. */
function findInstalled(name: string, from: string): string | undefined {
  for (let folder = from; folder.startsWith(projectFolder); folder = path.dirname(folder)) {
    const place = path.join(folder, "node_modules", name);
    if (existsSync(path.join(place, "package.json"))) return place;
  }
}

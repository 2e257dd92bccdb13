/** Lays out a release as it stands on a person's disk. Nothing is copied: the files are links to those of the project. */
import { createHash } from "node:crypto";
import { chmodSync, copyFileSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { linkOrCopy, linkTree, openInstallation, STARTER_NAME, WINDOWLESS_PROGRAM } from "@riziro/storage/installation";
import type { Release, ReleasePart } from "@riziro/shared/release-feed";
import { DATA_FORMAT } from "@riziro/shared/releases";
import { bundlesBesideHost } from "../build/bundles.mjs";
import { projectFolder } from "../setup/project.mjs";
import { collectLibraries, licensesWithin } from "./collect-libraries";

/** A larger library is a part of its own, since it changes seldom and nobody should fetch it with every version. */
const LARGE_BYTES = 30 * 1024 * 1024;
/** Of what the build makes and tests leave in its folder: the program, what it starts, and the folders that come along. */
const shipped = [
  "main",
  "renderer",
  ...bundlesBesideHost().map(({ outfile }) => path.basename(outfile!)),
  ...readdirSync(path.join(projectFolder, "shipped")),
];
/** What the machine has made of the program for itself, and what helps to read it. */
const forDevelopers = /^dist\/main\/compiled$|\.map$/;
const forLibraryAuthors = /\.(d\.[cm]?ts|[cm]?js\.map)$|^node_modules\/@types\//;

interface StagedRelease extends Pick<Release, "version" | "notes" | "date"> {
  publicKey?: string | undefined;
}

export const thisPlatform = `${process.platform}-${process.arch}`;

/** Fills the folder of one version, and says what it consists of. */
async function stageVersion(folder: string, staged: StagedRelease): Promise<Release> {
  const { version, notes, date, publicKey } = staged;
  const node = path.join(folder, "bin", process.platform === "win32" ? "node.exe" : "node");
  mkdirSync(path.dirname(node), { recursive: true });
  linkOrCopy(process.execPath, node);
  const release: Release = {
    version,
    notes,
    date,
    platform: thisPlatform,
    dataFormat: DATA_FORMAT,
    ...(publicKey && { publicKey }),
    parts: [
      {
        id: idOf(`node ${process.version} ${thisPlatform}`),
        entries: ["bin"],
        bytes: statSync(node).size,
      },
      ...(await stageLibraries(folder)),
      await stageProgram(folder, version),
    ],
  };
  writeFileSync(path.join(folder, "release.json"), JSON.stringify(release));
  return release;
}

/** The one part that every version has anew. `builtIn` is where `dist` lies. */
export async function stageProgram(folder: string, version: string, builtIn = projectFolder): Promise<ReleasePart> {
  let built = 0;
  for (const name of shipped) {
    built += await linkTree(builtIn, folder, `dist/${name}`, (place) => !forDevelopers.test(place));
  }
  const manifest = JSON.stringify({ name: "riziro", version, type: "module" });
  writeFileSync(path.join(folder, "package.json"), manifest);
  writeFileSync(path.join(folder, "dist/licenses.md"), licensesWithin());
  return {
    id: idOf(version, ...contentsOf(path.join(folder, "dist"))),
    entries: ["dist", "package.json"],
    bytes: built + manifest.length,
  };
}

/** What a person unpacks: one version, and the starter. */
export async function stageInstallation(folder: string, staged: StagedRelease): Promise<Release> {
  const installation = openInstallation(folder);
  const release = await stageVersion(installation.folderOf(staged.version), staged);
  installation.choose({ current: staged.version });
  copyFileSync(path.join(projectFolder, "dist/starter.mjs"), path.join(folder, "starter.mjs"));
  copyFileSync(path.join(projectFolder, "tools/release", STARTER_NAME), installation.starter);
  chmodSync(installation.starter, 0o755);
  if (process.platform === "win32") {
    const [program] = installation.startCommand;
    mkdirSync(path.dirname(program!), { recursive: true });
    linkOrCopy(path.join(projectFolder, "dist", WINDOWLESS_PROGRAM), program!);
  }
  return release;
}

async function stageLibraries(folder: string): Promise<ReleasePart[]> {
  /** By the folder in `node_modules`, which holds those too that only this library has in another version. */
  const packages = new Map<string, { names: string[]; bytes: number }>();
  for (const library of collectLibraries()) {
    const place = library.replaceAll(path.sep, "/");
    const entry = /^node_modules\/(?:@[^/]+\/)?[^/]+/.exec(place)![0];
    const found = packages.get(entry) ?? { names: [], bytes: 0 };
    packages.set(entry, found);
    const { version } = JSON.parse(readFileSync(path.join(projectFolder, library, "package.json"), "utf8")) as {
      version: string;
    };
    found.names.push(`${place}@${version}`);
    found.bytes += await linkTree(
      projectFolder,
      folder,
      place,
      (name) => !forLibraryAuthors.test(name) && name !== `${place}/node_modules`,
    );
  }
  // A version of a library is published once, so its name stands for its content.
  const partOf = (some: [string, { names: string[]; bytes: number }][]): ReleasePart => ({
    id: idOf(...some.flatMap(([, { names }]) => names).sort()),
    entries: some.map(([entry]) => entry).sort(),
    bytes: some.reduce((sum, [, { bytes }]) => sum + bytes, 0),
  });
  const isLarge = ([, { bytes }]: [string, { bytes: number }]) => bytes >= LARGE_BYTES;
  const all = [...packages];
  return [partOf(all.filter((each) => !isLarge(each))), ...all.filter(isLarge).map((each) => partOf([each]))];
}

function idOf(...content: (string | Buffer)[]): string {
  const hash = createHash("sha256");
  for (const piece of content) hash.update(piece).update("\n");
  return hash.digest("hex").slice(0, 32);
}

function* contentsOf(folder: string): Generator<string | Buffer> {
  for (const name of (readdirSync(folder, { recursive: true }) as string[]).sort()) {
    const file = path.join(folder, name);
    if (statSync(file).isFile()) yield* [name, readFileSync(file)];
  }
}

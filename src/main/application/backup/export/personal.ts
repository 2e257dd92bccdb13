/** What belongs to the person and to no workspace. */
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readFile, rm } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { rootPlaces, type RootPlace } from "@riziro/storage/root";
import { describeSkill } from "@riziro/storage/skills";
import { messageOf } from "@riziro/shared";
import { isSecretFile } from "@riziro/shared/secrets";
import type { CarriedDocument } from "../interface";
import { packedNameOf } from "../package-names";
import type { BackupPorts } from "../ports";
import { mapTexts, openedText, withOpenSecrets, withoutSecrets } from "../secrets";
import type { PackageFile, Source, StaysHere } from "./package-file";

export function personalSources({ layout }: BackupPorts): Source[] {
  // Places of kind "own" go in whole, as files or folders. Those of kind "merged" are handled
  // document by document in packDocuments, or named by leftOut when nothing carries them.
  return Object.values(rootPlaces)
    .filter(({ kind }) => kind === "own")
    .map((place) => ({
      path: join(layout.configDir, place.path),
      name: packedNameOf(place),
      // A link that the person put in place of the file or folder itself is followed wherever it
      // leads. Links deeper inside are still only noted by the package file.
      mayLieAt: () => true,
      section: place.label,
    }));
}

/** Lists and records, with their secrets in clear when the package is sealed, and without them otherwise. */
export async function packDocuments(
  ports: BackupPorts,
  file: PackageFile,
  wanted: (name: string) => boolean,
  { isSealed, staysHere }: { isSealed: boolean; staysHere: StaysHere },
) {
  const { layout, secrets, carried } = ports;
  // Each further path of a document becomes a part of its own. It inherits none of the document's
  // options, so it is read as plain JSON, and its place is a fresh object that equals no entry of
  // rootPlaces by identity.
  const parts = carried.documents.flatMap((one) => [
    one,
    ...(one.besides?.() ?? []).map((path) => ({ place: { ...one.place, path } })),
  ]);
  for (const document of parts as CarriedDocument[]) {
    const { place, packedAs = packedNameOf(place), copyTo, isFolder, withoutKeys = (stored) => stored } = document;
    const path = join(layout.configDir, place.path);
    // A place that does not exist here is passed over without a warning.
    if (!wanted(packedAs) || !existsSync(path)) continue;
    try {
      if (isFolder) {
        // Only the folder of global skills has a filter; for any other folder this is false and
        // the spread below adds nothing. isSecretFile comes first, so a skill is described only
        // for names that could hold keys.
        const leavesOut =
          place === rootPlaces.globalSkillsDir &&
          ((one: string, _: boolean, at: string) => isSecretFile(one) && staysHere(globalSkillAt(path, at), one));
        const source = { path, name: packedAs, mayLieAt: () => true, section: place.label };
        await file.add([{ ...source, ...(leavesOut && { leavesOut }) }]);
      } else if (copyTo) await packCopy(file, packedAs, copyTo, layout.importsDir);
      else {
        // Only the reading is wrapped. A failed read thus becomes UnreadableSource and broken JSON
        // stays a SyntaxError, and each gets its own warning below.
        const whole: unknown = JSON.parse(await fromSource(() => readFile(path, "utf8")));
        const stored = document.ownPart?.(whole) ?? whole;
        // Warnings are kept in a set, so several lost keys under one label are told once.
        const lost = () => file.warn(`「${place.label}」里有一个密钥已无法读取，没有备份`);
        const open = isSealed ? withOpenSecrets(stored, secrets, lost) : withoutKeys(withoutSecrets(stored));
        // The keys of channels have always stood in packages as they are.
        await file.addJson(place === rootPlaces.channelsPath ? mapTexts(open, openedText) : open, packedAs);
      }
      // Folders carry their section in the source, which notes it when a file of theirs is packed.
      // Copies and JSON documents have none there, so it is noted here, after nothing has thrown.
      if (!isFolder) file.sections.add(place.label);
    } catch (error) {
      // Trouble with one document costs that document alone. Anything else, such as a failure to
      // write the package, must go on up and end the export.
      if (error instanceof UnreadableSource) {
        file.warn(`「${place.label}」的文件无法读取，没有备份: ${path} (${error.message})`);
      } else if (error instanceof SyntaxError) file.warn(`「${place.label}」的文件已损坏，没有备份: ${path}`);
      else throw error;
    }
  }
}

/** Their folders are named after ids, which tell people nothing. */
const globalSkillAt = (folder: string, path: string): string =>
  describeSkill(join(folder, ...relative(folder, path).split(sep).slice(0, 2))).name;

/** What ends nothing but itself, unlike a package that cannot be written. */
class UnreadableSource extends Error {}

async function fromSource<Value>(read: () => Value | Promise<Value>): Promise<Value> {
  try {
    // The await has to stand inside the try: returned bare, a rejected promise would slip past the
    // catch and end the whole export.
    return await read();
  } catch (cause) {
    throw new UnreadableSource(messageOf(cause), { cause });
  }
}

async function packCopy(
  file: PackageFile,
  name: string,
  copyTo: (path: string) => void | Promise<void>,
  folder: string,
): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const temporary = await mkdtemp(join(folder, "copy-"));
  try {
    const copy = join(temporary, "copy");
    // Only making the copy counts as reading the source. An error that file.add throws keeps its
    // own type and is not mistaken for an unreadable document.
    await fromSource(() => copyTo(copy));
    await file.add([{ path: copy, name }]);
  } finally {
    // The copy has to last until file.add has settled, and goes away whether or not that worked.
    await rm(temporary, { recursive: true, force: true });
  }
}

/** What a person could miss on the other computer, and does not get there. */
export function leftOut({ layout, carried }: BackupPorts): string[] {
  const isCarried = (place: RootPlace) =>
    elsewhere.has(place.path) || carried.documents.some((one) => one.place === place);
  const places = Object.values(rootPlaces).filter(
    (place) => place.kind === "merged" && !isCarried(place) && existsSync(join(layout.configDir, place.path)),
  );
  // Places may share a label, and the person reads each label once.
  return [...new Set(places.map(({ label }) => label))];
}

/** These places are packed workspace by workspace, and session by session. */
const elsewhere = new Set(
  [
    rootPlaces.agentSessionsIndexPath,
    rootPlaces.agentSessionsDir,
    rootPlaces.conversationsIndexPath,
    rootPlaces.conversationsDir,
    rootPlaces.blobsDir,
    rootPlaces.agentWorkspacesIndexPath,
    rootPlaces.agentWorkspacesDir,
    rootPlaces.sdkConfigDir,
    rootPlaces.attachmentBackupsDir,
    rootPlaces.visualizationsDir,
  ].map(({ path }) => path),
);

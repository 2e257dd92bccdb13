/** A package is unpacked beside the person's work, looked through, and described. Nothing else changes. */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { chmod, mkdir, readdir, readFile, rename, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isSealed, unpackArchive, unsealFile } from "@riziro/session-store/archives";
import { resolveInside } from "@riziro/session-store/files";
import { isRecord } from "@riziro/shared";
import type { BackupImportPreview, BackupManifest } from "@riziro/shared/messages";
import { assertSafePathSegment, isSafePathSegment } from "@riziro/shared/paths";
import * as z from "zod";
import { FILE_NOTES } from "../export/package-file";
import { holdsDocument, packedNameOf, PROJECT_FILES } from "../package-names";
import type { BackupPorts } from "../ports";
import { projectsFolderOf } from "./project-folder";
import { disarmRepositories, isHook } from "./repositories";
import { serverNamesIn } from "./servers";

/**
 * The folder and the unsealed archive beside it both begin with this, so what is left of either
 * can be told by its name.
 */
export const UNPACKED = "riziro-import-";

/**
 * The folder is still on the disk when this is handed out: openPackage removes it only when it
 * fails, so it is left to the holder.
 */
export interface OpenPackage {
  folder: string;
  manifest: BackupManifest;
  preview: BackupImportPreview;
}

/**
 * A longer string makes the whole manifest invalid; it is not cut.
 */
const text = z.string().max(4096);
const listOrAll = z.union([z.literal("all"), z.array(text)]);
/**
 * Loose, so that fields not named here, such as personal, pass through unchecked. A package that
 * does not tell its platform gets "", which equals no platform and therefore counts as coming from
 * another one.
 */
const manifestSchema = z.looseObject({
  mode: z.enum(["personal", "share"]),
  version: text,
  components: z.array(z.enum(["sessions", "skills", "mcp", "channels", "chattools"])),
  exportedAt: z.number(),
  sourcePlatform: text.default(""),
  sourceArch: text.default(""),
  sourceHomeDir: text.default(""),
  workspaceId: text.optional(),
  workspaceName: text.optional(),
  workspaceSlug: text.optional(),
  workspaces: z
    .array(
      z.looseObject({
        workspaceId: text,
        workspaceName: text,
        workspaceSlug: text,
        skillSlugs: listOrAll.default("all"),
        mcpServerNames: listOrAll.default("all"),
      }),
    )
    .optional(),
});

/**
 * The order matters: the manifest is checked before any file is renamed, and the description comes
 * last because it looks for files under their restored names. The signal reaches only the
 * unsealing and the unpacking; later steps run to their end.
 */
export async function openPackage(
  ports: BackupPorts,
  path: string,
  passphrase: string | undefined,
  signal: AbortSignal,
): Promise<OpenPackage> {
  // The package's own joins it, also when nobody has looked at any workspace yet.
  ports.sessions.ensureDefaultWorkspace();
  const folder = join(ports.layout.importsDir, `${UNPACKED}${randomUUID()}`);
  // It lies beside the folder and not in it, so the archive in clear never mixes with the files
  // that came out of it.
  const plain = `${folder}.zip`;
  await mkdir(folder, { recursive: true, mode: 0o700 });
  try {
    const isLocked = await isSealed(path);
    // An empty passphrase counts as none. This is thrown inside the try, so the folder that was
    // just made goes away again.
    if (isLocked && !passphrase) throw new Error("该备份已加密，请输入口令");
    if (isLocked) await unsealFile(path, plain, passphrase!, { signal });
    const { names, warnings } = await unpackArchive(isLocked ? plain : path, folder, { signal });
    for (const warning of warnings) console.warn(`[数据迁移] ${warning}`);
    const manifest = await readManifest(folder);
    // These warnings go only into the preview, while those from the unpacking were also logged
    // above.
    warnings.push(...(await applyFileNotes(folder, names)));
    return { folder, manifest, preview: await describe(ports, folder, manifest, warnings) };
  } catch (error) {
    // Any failure up to the end of the description comes here, so no half-read package stays
    // behind.
    await rm(folder, { recursive: true, force: true });
    throw error;
  } finally {
    // Only a sealed package has this file; without force, removing a missing one would throw and
    // hide the real result.
    await rm(plain, { force: true });
  }
}

async function readManifest(folder: string): Promise<BackupManifest> {
  const path = join(folder, "manifest.json");
  if (!existsSync(path)) throw new Error("无效的迁移文件：缺少 manifest.json");
  const stored = await readJson(path);
  // JSON has no undefined, so here it means that the file was unreadable, too large or not JSON.
  if (stored === undefined) throw new Error("无法解析 manifest.json");
  const { data, error } = manifestSchema.safeParse(stored);
  if (!data) throw new Error("无效的迁移文件：manifest.json 的内容不完整", { cause: error });
  // A list of workspaces counts only in these two versions. With version "1.0" it is deleted, and
  // the single workspaceSlug is checked instead. An empty list in "2.0" still counts as a list, so
  // no single slug is asked for.
  const isOfMany = ["2.0", "3.0"].includes(data.version) && data.workspaces;
  if (!isOfMany) {
    delete data.workspaces;
    assertSafePathSegment(data.workspaceSlug, "迁移 workspaceSlug");
  }
  // The slugs are joined into paths further on, so they are checked before anything uses them.
  for (const { workspaceSlug, skillSlugs } of data.workspaces ?? []) {
    assertSafePathSegment(workspaceSlug, "迁移 workspaceSlug");
    if (skillSlugs !== "all") for (const slug of skillSlugs) assertSafePathSegment(slug, "迁移 Skill slug");
  }
  return data as BackupManifest;
}

/** The archive could not have every name, and does not tell which files can be run. */
async function applyFileNotes(folder: string, names: readonly string[]): Promise<string[]> {
  // Without readable notes nothing is renamed or made runnable, but the repositories are still
  // gone through below.
  const notes = await readJson(join(folder, FILE_NOTES));
  const { originalNames, programs } = isRecord(notes) ? notes : {};
  // A Map, because on a plain object a file called "constructor" would find something inherited.
  const originals = new Map(Object.entries(isRecord(originalNames) ? originalNames : {}));
  const runnable = new Set(Array.isArray(programs) ? programs : []);
  const warnings: string[] = [];
  const present: string[] = [];
  for (const name of names) {
    // One name that cannot be restored costs a warning and not the import. The file then goes on
    // under its packed name.
    const own = await withOriginalName(folder, name, originals.get(name)).catch(() => {
      warnings.push(`文件名无法还原，保留为: ${name}`);
      return name;
    });
    present.push(own);
    // The notes list programs by their packed names, while the disk already has the restored ones,
    // hence both names here. Hooks do not get the right to run from these notes.
    if (runnable.has(name) && !isHook(folder, own)) await chmod(resolveInside(folder, own), 0o700);
  }
  // This needs the names as they are after the renaming, so it cannot move above the loop.
  for (const name of await disarmRepositories(folder, present)) {
    warnings.push(`仓库的 Git 设置里会运行程序的部分没有采用，原来的保存为: ${name}.before-import`);
  }
  return warnings;
}

/**
 * Gives back the name under which the file lies afterwards: the original one if it was moved, else
 * the packed one. Keeping the packed name in this way raises no warning; only an error does.
 */
async function withOriginalName(folder: string, name: string, original: unknown): Promise<string> {
  if (typeof original !== "string") return name;
  const steps = original.split("/");
  const target = resolveInside(folder, original);
  // On this system the name may be as impossible as it is on others.
  if (process.platform === "win32" && !steps.every(isSafePathSegment)) return name;
  // Originals like "a/../b", "./a" or "a//b" are not taken. Neither is one that already exists,
  // since the rename could put this file in the place of another.
  if (steps.some((step) => step === ".." || step === "." || !step) || existsSync(target)) return name;
  await mkdir(dirname(target), { recursive: true, mode: 0o700 });
  await rename(resolveInside(folder, name), target);
  return original;
}

/** No list that anybody keeps is larger, and a package could hold one that fills the memory. */
const LARGEST_DOCUMENT = 256 * 1024 * 1024;

/**
 * Missing, too large, unreadable and malformed files all give undefined, so callers need no catch
 * but cannot tell these cases apart.
 */
export async function readJson(path: string): Promise<unknown> {
  try {
    // The size is asked before the reading, so a larger file never gets into memory. One of
    // exactly 268435456 bytes is still read.
    if ((await stat(path)).size > LARGEST_DOCUMENT) return undefined;
    return JSON.parse(await readFile(path, "utf8"));
  } catch {
    return undefined;
  }
}

/**
 * A folder that is missing counts as empty. Files and subfolders are both named.
 */
export async function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => []);
}

const logsIn = async (folder: string) => (await namesIn(folder)).filter((name) => name.endsWith(".jsonl")).length;

async function describe(
  ports: BackupPorts,
  folder: string,
  manifest: BackupManifest,
  warnings: string[],
): Promise<BackupImportPreview> {
  // A slug "notes" gives "workspaces/notes/". A package without a list has the one prefix "",
  // which stands for its root.
  const prefixes = manifest.workspaces?.map(({ workspaceSlug }) => `workspaces/${workspaceSlug}/`) ?? [""];
  const { sessions } = ports;
  // A folder for projects is named only if at least one workspace has an id unknown here and has
  // project files with it.
  const bringsProjects =
    manifest.mode === "personal" &&
    manifest.workspaces?.some(
      ({ workspaceId, workspaceSlug }) =>
        !sessions.getWorkspace(workspaceId) && existsSync(join(folder, "workspaces", workspaceSlug, PROJECT_FILES)),
    );
  // Either the list of workspaces or the pair skillNames and hasMcp is filled, depending on
  // whether the manifest kept its list.
  return {
    manifest,
    agentSessionCount: await logsIn(join(folder, "sessions/agent")),
    chatConversationCount: await logsIn(join(folder, "sessions/chat")),
    crossPlatform: manifest.sourcePlatform !== process.platform,
    pathCheckResults: await checkAttachedPaths(ports, folder, manifest, prefixes),
    tempDir: folder,
    ...(bringsProjects && { projectsFolder: projectsFolderOf(ports) }),
    personal: await describePersonal(ports, folder, manifest, warnings),
    ...(manifest.workspaces
      ? { workspaces: await Promise.all(manifest.workspaces.map((one) => describeWorkspace(ports, folder, one))) }
      : {
          skillNames: await namesIn(join(folder, "skills/active")),
          hasMcp: existsSync(join(folder, "config/mcp.json")),
        }),
  };
}

/**
 * Conflicts are found by name alone; the contents are not compared. A workspace that has no
 * counterpart here has none.
 */
async function describeWorkspace(
  { sessions }: BackupPorts,
  folder: string,
  { workspaceId, workspaceSlug, workspaceName }: NonNullable<BackupManifest["workspaces"]>[number],
) {
  const unpacked = join(folder, "workspaces", workspaceSlug);
  const all = sessions.listWorkspaces();
  // Its own id tells most surely that it is the same one.
  const local = all.find(({ id }) => id === workspaceId) ?? all.find(({ slug }) => slug === workspaceSlug);
  const skillNames = await namesIn(join(unpacked, "skills/active"));
  const mcpServerNames = serverNamesIn(await readJson(join(unpacked, "config/mcp.json")));
  const configDir = local && sessions.storageOf(local).configDir;
  const ownSkills = configDir ? await namesIn(join(configDir, "skills")) : [];
  const ownServers = configDir ? serverNamesIn(await readJson(join(configDir, "mcp.json"))) : [];
  return {
    workspaceSlug,
    workspaceName,
    skillNames,
    mcpServerNames,
    existsLocally: local !== undefined,
    ...(local && { localWorkspaceId: local.id }),
    conflictingSkills: skillNames.filter((name) => ownSkills.includes(name)),
    conflictingMcpServers: mcpServerNames.filter((name) => ownServers.includes(name)),
  };
}

/** A package that is damaged there says so when it is imported. */
async function whatIsReplaced({ carried }: BackupPorts, folder: string, manifest: BackupManifest): Promise<string[]> {
  const lists = carried.documents.map(async ({ place, packedAs = packedNameOf(place), replaces }) => {
    // The file is read only when the document has a replaces function and belongs to such a
    // package. In the other cases the value is no record, and the list stays empty.
    const packed = replaces && holdsDocument(manifest, packedAs) && (await readJson(join(folder, packedAs)));
    return isRecord(packed) ? replaces!(packed) : [];
  });
  return (await Promise.all(lists)).flat();
}

async function describePersonal(ports: BackupPorts, folder: string, manifest: BackupManifest, warnings: string[]) {
  const { personal } = manifest;
  const blobs = join(folder, "personal/blobs");
  // No blobs folder means no files. The entries of a recursive listing carry only their last name,
  // so the size below needs parentPath too.
  const files = (await readdir(blobs, { recursive: true, withFileTypes: true }).catch(() => [])).filter((entry) =>
    entry.isFile(),
  );
  const sizes = await Promise.all(files.map(async ({ parentPath, name }) => (await stat(join(parentPath, name))).size));
  const available = existsSync(join(folder, "personal"));
  // The schema let personal through unchecked, so sections may be anything; what is not a string
  // is dropped.
  const sections = Array.isArray(personal?.sections) ? personal.sections.filter((one) => typeof one === "string") : [];
  // If the personal folder is missing, the sections and missing blobs that the manifest claims are
  // not shown.
  return {
    available,
    sections: available ? sections : [],
    replaces: await whatIsReplaced(ports, folder, manifest),
    blobCount: files.length,
    blobBytes: sizes.reduce((sum, size) => sum + size, 0),
    missingBlobs: available ? (personal?.missingBlobs ?? 0) : 0,
    warnings,
  };
}

const isPath = (value: unknown): value is string => typeof value === "string" && value.length <= 4096;

export const attachedPathsIn = (record: unknown, list: "attachedDirectories" | "attachedFiles"): string[] => {
  const paths = isRecord(record) ? record[list] : undefined;
  return Array.isArray(paths) ? paths.filter(isPath) : [];
};

/** What workspaces and sessions had attached from elsewhere on the other computer. */
async function checkAttachedPaths(
  { homeDir }: BackupPorts,
  folder: string,
  { sourceHomeDir }: BackupManifest,
  prefixes: readonly string[],
) {
  // With the prefix "" this is the config folder at the root of the package. Unreadable files give
  // undefined, from which no paths are taken.
  const configs = await Promise.all(prefixes.map((one) => readJson(join(folder, one, "config/workspace-config.json"))));
  const index = await readJson(join(folder, "sessions/agent-sessions-index.json"));
  const records: unknown[] = isRecord(index) && Array.isArray(index["sessions"]) ? index["sessions"] : [];
  const paths = [...configs, ...records].flatMap((one) => [
    ...attachedPathsIn(one, "attachedDirectories"),
    ...attachedPathsIn(one, "attachedFiles"),
  ]);
  // A path that several sessions had attached is checked and shown once.
  return [...new Set(paths)].map((path) => {
    // With the home "/home/a", the path "/home/a/docs" leaves "/docs" and is suggested under the
    // home folder here. "/home/ab/x" leaves "b/x", which begins with no separator, so it gets no
    // suggestion. The home itself leaves "" and becomes the home here.
    const rest = sourceHomeDir && path.startsWith(sourceHomeDir) ? path.slice(sourceHomeDir.length) : undefined;
    const suggested =
      rest !== undefined && /^([\\/]|$)/.test(rest) ? join(homeDir, rest.replaceAll("\\", "/")) : undefined;
    // Where there is a suggestion, exists speaks of that and not of the old path.
    return { path, exists: existsSync(suggested ?? path), ...(suggested && { suggested }) };
  });
}

/** A package is unpacked beside the person's work, looked through, and described. Nothing else changes. */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { chmod, mkdir, readdir, rm, rmdir, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isSealed, unpackArchive, unsealFile, type Unpacked } from "@riziro/storage/archives";
import { onDisk, renamePatiently, resolveInside } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import type { AgentWorkspace, BackupImportPreview, BackupManifest } from "@riziro/shared/messages";
import { assertSafePathSegment, isSafePathSegment } from "@riziro/shared/paths";
import * as z from "zod";
import { FILE_NOTES } from "../export/package-file";
import { holdsDocument, packedNameOf, PROJECT_FILES } from "../package-names";
import type { BackupPorts } from "../ports";
import { makeLinks } from "../links";
import { checkAttachedPaths } from "./attached-paths";
import { UNPACKED } from "./journal";
import { counterpartsOf, freeNamesFor } from "./plan";
import { readJson } from "./read-json";
import { projectsFolderOf } from "./project-folder";
import { disarmRepositories, isHook } from "./repositories";

/**
 * When this is handed out, `folder` stays on the disk: `openPackage` removes it only after an
 * error, so whoever gets it has to see to it.
 */
export interface OpenPackage {
  folder: string;
  manifest: BackupManifest;
  preview: BackupImportPreview;
}

const text = z.string().max(4096);
const listOrAll = z.union([z.literal("all"), z.array(text)]);
/**
 * Loose, so keys that are not listed pass through unchecked, `personal` among them. A workspace
 * without `skillSlugs` or `mcpServerNames` gets "all".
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
        isProject: z.boolean().optional(),
        skillSlugs: listOrAll.default("all"),
        mcpServerNames: listOrAll.default("all"),
      }),
    )
    .optional(),
});

/**
 * Unseals if need be, unpacks, reads the manifest, gives files their names back, and only then
 * describes, because the description looks into folders by those names. On failure the unpacked
 * folder goes and the error is passed on.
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
  // Beside the folder, not in it, so the unsealed archive is not mixed with what comes out of it.
  const plain = `${folder}.zip`;
  await mkdir(folder, { recursive: true, mode: 0o700 });
  try {
    const isLocked = await isSealed(path);
    if (isLocked && !passphrase) throw new Error("该备份已加密，请输入口令");
    if (isLocked) await unsealFile(path, plain, passphrase!, { signal });
    // Earlier versions gave no names of their own to what some disks cannot tell apart.
    const unpacked = await unpackArchive(isLocked ? plain : path, folder, { signal, keepsTwins: true });
    // The same array is filled further from the file notes and ends up in the preview; the console
    // gets just what unpacking itself had to say.
    const { warnings } = unpacked;
    for (const warning of warnings) console.warn(`[数据迁移] ${warning}`);
    // Read before any file is renamed, so a package without a usable manifest stops early.
    const manifest = await readManifest(folder);
    warnings.push(...(await applyFileNotes(folder, unpacked)));
    return { folder, manifest, preview: await describe(ports, folder, manifest, warnings) };
  } catch (error) {
    await rm(folder, { recursive: true, force: true });
    throw error;
  } finally {
    // Runs on success too; `force` lets it pass when nothing was sealed and the file was never
    // written.
    await rm(plain, { force: true });
  }
}

async function readManifest(folder: string): Promise<BackupManifest> {
  const path = join(folder, "manifest.json");
  if (!existsSync(path)) throw new Error("无效的迁移文件：缺少 manifest.json");
  const stored = await readJson(path);
  // `readJson` answers undefined for text that is not JSON as well as for a file above its size
  // limit.
  if (stored === undefined) throw new Error("无法解析 manifest.json");
  const { data, error } = manifestSchema.safeParse(stored);
  if (!data) throw new Error("无效的迁移文件：manifest.json 的内容不完整", { cause: error });
  // Under any version but these two, a `workspaces` list is dropped and the single `workspaceSlug`
  // is checked instead. An empty list under one of them still makes a package of many, as `[]` is
  // truthy.
  const isOfMany = ["2.0", "3.0"].includes(data.version) && data.workspaces;
  if (!isOfMany) {
    // Later code tells the two kinds apart by whether `workspaces` is there, so it must not
    // linger.
    delete data.workspaces;
    assertSafePathSegment(data.workspaceSlug, "迁移 workspaceSlug");
  }
  for (const { workspaceSlug, skillSlugs } of data.workspaces ?? []) {
    assertSafePathSegment(workspaceSlug, "迁移 workspaceSlug");
    if (skillSlugs !== "all") for (const slug of skillSlugs) assertSafePathSegment(slug, "迁移 Skill slug");
  }
  return data as BackupManifest;
}

/** The archive could not have every name, has no folders, and does not tell which files can be run. */
async function applyFileNotes(folder: string, { names, originalNames }: Unpacked): Promise<string[]> {
  const notes = await readJson(join(folder, FILE_NOTES));
  const { originalNames: noted, programs, emptyFolders, links } = isRecord(notes) ? notes : {};
  // Keyed by the name in the archive. A map finds nothing for a name like `constructor`, where a
  // plain object would give an inherited value.
  const originals = new Map(Object.entries(isRecord(noted) ? noted : {}));
  const runnable = new Set(Array.isArray(programs) ? programs : []);
  const warnings: string[] = [];
  const present: string[] = [];
  for (const name of names) {
    // Three names are at play: `name` is where the file lies now, `packed` what the archive calls
    // it, `original` what the notes say. A file lying at `a~2`, packed as `a` and noted as `b`, is
    // looked up under `a` and moved to `b`.
    const packed = originalNames.get(name) ?? name;
    const original = originals.get(packed) ?? packed;
    const own = original === name ? name : await withOriginalName(folder, name, original).catch(() => undefined);
    if (own === undefined) warnings.push(`文件名无法还原，保留为: ${name}`);
    // One entry for each of `names`, in the same order; the loop over `present` finds the packed
    // name by that index.
    present.push(own ?? name);
  }
  for (const name of Array.isArray(emptyFolders) ? emptyFolders : []) {
    await makeFolder(folder, name).catch(() => {}); // it held nothing
  }
  for (const name of await makeLinks(folder, links)) warnings.push(`链接无法还原: ${name}`);
  // What is a hook shows only when every file has its name.
  for (const [index, own] of present.entries()) {
    const packed = originalNames.get(names[index]!) ?? names[index];
    // `runnable` holds names from the archive, while the mode is set on the file under its present
    // name. A hook is passed over even if the list has it.
    if (runnable.has(packed) && !isHook(folder, own)) await chmod(onDisk(resolveInside(folder, own)), 0o700);
  }
  for (const name of await disarmRepositories(folder, present)) {
    warnings.push(`仓库的 Git 设置里会运行程序的部分没有采用，原来的保存为: ${name}.before-import`);
  }
  return warnings;
}

/** Undefined for a name that leads elsewhere, and for one that is as impossible on this system as it is on others. */
function placeIn(folder: string, name: unknown): string | undefined {
  // Anything but a string gives no steps and so no place. `/a`, `a//b` and `a/` fail too, each
  // having an empty step.
  const steps = typeof name === "string" ? name.split("/") : [];
  const isPossible = steps.length > 0 && !steps.some((step) => step === ".." || step === "." || !step);
  // Only on Windows is each step checked by itself; one with half a surrogate pair is refused
  // there.
  const isHere = process.platform !== "win32" || steps.every((step) => isSafePathSegment(step) && step.isWellFormed());
  return isPossible && isHere ? resolveInside(folder, steps.join("/")) : undefined;
}

async function makeFolder(folder: string, name: unknown): Promise<void> {
  const path = placeIn(folder, name);
  if (path) await mkdir(onDisk(path), { recursive: true, mode: 0o700 });
}

/** Undefined when the file has to keep the name that it has in the package. */
async function withOriginalName(folder: string, name: string, original: unknown): Promise<string | undefined> {
  const target = placeIn(folder, original);
  // Nothing is overwritten: if the original name is in use, the file stays where it is and the
  // caller warns.
  if (!target || existsSync(onDisk(target))) return undefined;
  await mkdir(onDisk(dirname(target)), { recursive: true, mode: 0o700 });
  renamePatiently(resolveInside(folder, name), target);
  await removeEmptied(folder, dirname(name));
  return original as string;
}

/** The folders that were only there under a name for the archive. */
async function removeEmptied(folder: string, name: string): Promise<void> {
  // For `a/b` it removes `a/b`, then `a`, and ends at `.`, so the package's own folder is not
  // touched. `rmdir` refuses a folder that still holds something, and that ends the climb.
  for (let left = name; left !== "."; left = dirname(left)) {
    const isGone = await rmdir(join(folder, left)).then(
      () => true,
      () => false,
    );
    if (!isGone) return;
  }
}

async function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => []);
}

/** Skills that are on and that are off. An imported one is off until the person has looked at it. */
const PACKED_SKILLS = ["skills/active", "skills/inactive"] as const;

async function namesInBoth(folder: string, on: string, off: string): Promise<string[]> {
  return [...new Set([...(await namesIn(join(folder, on))), ...(await namesIn(join(folder, off)))])];
}

const logsIn = async (folder: string) => (await namesIn(folder)).filter((name) => name.endsWith(".jsonl")).length;

async function describe(
  ports: BackupPorts,
  folder: string,
  manifest: BackupManifest,
  warnings: string[],
): Promise<BackupImportPreview> {
  // A package of one workspace has its resources at the top, hence the single blank prefix.
  const prefixes = manifest.workspaces?.map(({ workspaceSlug }) => `workspaces/${workspaceSlug}/`) ?? [""];
  const workspaces = manifest.workspaces && (await describeWorkspaces(ports, folder, manifest));
  // An archived workspace is offered only when one of the package was matched to it.
  const isOffered = ({ id, archived }: AgentWorkspace) =>
    !archived || workspaces?.some(({ localWorkspaceId }) => localWorkspaceId === id);
  return {
    manifest,
    agentSessionCount: await logsIn(join(folder, "sessions/agent")),
    chatConversationCount: await logsIn(join(folder, "sessions/chat")),
    crossPlatform: manifest.sourcePlatform !== process.platform,
    pathCheckResults: await checkAttachedPaths(ports, folder, manifest, prefixes),
    tempDir: folder,
    localWorkspaces: ports.sessions
      .listWorkspaces()
      .filter(isOffered)
      .map(({ id, name }) => ({ id, name })),
    ...(workspaces?.some(({ bringsProject }) => bringsProject) && { projectsFolder: projectsFolderOf(ports) }),
    personal: await describePersonal(ports, folder, manifest, warnings),
    ...(workspaces
      ? { workspaces }
      : {
          skillNames: await namesInBoth(folder, ...PACKED_SKILLS),
          hasMcp: existsSync(join(folder, "config/mcp.json")),
        }),
  };
}

async function describeWorkspaces(
  { sessions }: BackupPorts,
  folder: string,
  { mode, workspaces = [] }: BackupManifest,
) {
  const all = sessions.listWorkspaces();
  // Both lists run parallel to `workspaces`, so the index below fits all three.
  const [counterparts, freeNames] = [counterpartsOf(all, workspaces), freeNamesFor(workspaces, all)];
  const described = workspaces.map(async ({ workspaceSlug, workspaceName }, index) => {
    const unpacked = join(folder, "workspaces", workspaceSlug);
    const local = counterparts[index];
    const skillNames = await namesInBoth(unpacked, ...PACKED_SKILLS);
    const mcpServerNames = serverNamesIn(await readJson(join(unpacked, "config/mcp.json")));
    // Looks at every workspace here, not just the matching one, since another can be chosen as the
    // target. One shared skill or server name is enough to list its id.
    const conflicts = all.map(async (one) => {
      const { configDir } = sessions.storageOf(one);
      const ownSkills = await namesInBoth(configDir, "skills", "skills-inactive");
      const ownServers = serverNamesIn(await readJson(join(configDir, "mcp.json")));
      const isTaken = skillNames.some((name) => ownSkills.includes(name));
      return isTaken || mcpServerNames.some((name) => ownServers.includes(name)) ? [one.id] : [];
    });
    return {
      workspaceSlug,
      workspaceName,
      skillNames,
      mcpServerNames,
      existsLocally: local !== undefined,
      ...(local && { localWorkspaceId: local.id }),
      freeName: freeNames[index]!,
      bringsProject: mode === "personal" && existsSync(join(unpacked, PROJECT_FILES)),
      conflictsWith: (await Promise.all(conflicts)).flat(),
    };
  });
  return Promise.all(described);
}

/** A package that is damaged there says so when it is imported. */
async function whatIsReplaced({ carried }: BackupPorts, folder: string, manifest: BackupManifest): Promise<string[]> {
  const lists = carried.documents.map(async ({ place, packedAs = packedNameOf(place), replaces }) => {
    // The document is read only if the entry has `replaces` and the manifest holds it. Otherwise
    // `packed` is no record, which is why `replaces!` can be relied on in the next line.
    const packed = replaces && holdsDocument(manifest, packedAs) && (await readJson(join(folder, packedAs)));
    return isRecord(packed) ? replaces!(packed) : [];
  });
  return (await Promise.all(lists)).flat();
}

async function describePersonal(ports: BackupPorts, folder: string, manifest: BackupManifest, warnings: string[]) {
  const { personal } = manifest;
  const blobs = join(folder, "personal/blobs");
  const files = (await readdir(blobs, { recursive: true, withFileTypes: true }).catch(() => [])).filter((entry) =>
    entry.isFile(),
  );
  const sizes = await Promise.all(files.map(async ({ parentPath, name }) => (await stat(join(parentPath, name))).size));
  // Goes by the folder itself, not by the manifest: without it the sections are empty and the
  // missing blobs 0, whatever the manifest claims.
  const available = existsSync(join(folder, "personal"));
  // The schema does not check `personal`, so what is not a list, or not a string in it, is dropped
  // here.
  const sections = Array.isArray(personal?.sections) ? personal.sections.filter((one) => typeof one === "string") : [];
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

/**
 * A document that is absent or damaged has no servers, so it causes no conflicts.
 */
function serverNamesIn(document: unknown): string[] {
  const servers = isRecord(document) ? document.servers : undefined;
  return isRecord(servers) ? Object.keys(servers) : [];
}

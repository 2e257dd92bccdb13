/** Writes what the person has chosen into one file, while everything goes on. */
import { lstatSync } from "node:fs";
import { access, readFile } from "node:fs/promises";
import { join } from "node:path";
import { isWithin, realpathSync } from "@riziro/storage/files";
import { isSessionUuid } from "@riziro/storage/sessions";
import { hasSkillText } from "@riziro/storage/skills";
import type {
  AgentWorkspace,
  BackupComponent,
  BackupExportOptions,
  BackupExportResult,
  BackupManifest,
  BackupProgress,
} from "@riziro/shared/messages";
import { isSecretFile } from "@riziro/shared/secrets";
import { ALLOWED_PRESETS, DRAFTS, DRAFTS_LABEL, holdsDocument, PROJECT_FILES } from "../package-names";
import type { BackupPorts } from "../ports";
import { withoutServerKeys, withoutSecrets } from "../secrets";
import { namesInFolder, workspaceParts } from "../workspace-parts";
import { measure, openPackageFile, type PackageFile, type Source } from "./package-file";
import { leftOut, packDocuments, personalSources } from "./personal";
import { createExportProgress } from "./progress";
import { projectSources } from "./projects";
import { createSessionPacker } from "./sessions";

/**
 * Compared with code points, not UTF-16 units: four emoji of one code point each can have a
 * `length` of 8, yet count as 4 and are refused.
 */
const SHORTEST_PASSPHRASE = 8;
const FLUSH_MS = 3000;
const PROJECT_REASON = "是项目工作区，内容随项目文件夹保存，没有放进分享包";

/**
 * Without `skillSlugs` or `mcpServerNames` all of them are meant, while an empty list means none.
 * The manifest writes the first case as "all".
 */
interface Target {
  workspace: AgentWorkspace;
  skillSlugs?: string[] | undefined;
  mcpServerNames?: string[] | undefined;
  leavesOutSessions?: boolean | undefined;
}

interface ExportRun {
  options: BackupExportOptions;
  signal: AbortSignal;
  tell(progress: BackupProgress): void;
}

/**
 * The sources are listed first, then the package file is opened, filled, given its manifest and
 * finished. Once it is open, each way out passes the `finally`, and an error also drops what was
 * written. An abort in that stretch comes back as a result with `cancelled`, while other failures
 * are thrown.
 */
export async function exportPackage(ports: BackupPorts, run: ExportRun): Promise<BackupExportResult> {
  const { options, signal, tell } = run;
  const { mode, outputPath } = options;
  const isPersonal = mode === "personal";
  const has = (component: BackupComponent) => options.components.includes(component);
  // A pass phrase counts for a personal package only, and an empty one counts as none. The code
  // below asks just for `undefined`, so both cases have to end there.
  const passphrase = isPersonal && options.passphrase ? options.passphrase : undefined;
  if (passphrase !== undefined && [...passphrase].length < SHORTEST_PASSPHRASE) {
    throw new Error(`加密口令至少需要 ${SHORTEST_PASSPHRASE} 位`);
  }
  const { targets, excluded } = chooseTargets(ports, options);
  const workspaces = targets.map(({ workspace }) => workspace);
  // `undefined` stays as it is and an empty list becomes an empty set, so no choice and a choice
  // of none remain apart for the packer.
  const sessionIds = options.sessionIds && new Set(options.sessionIds);
  await ports.sessions.flush(FLUSH_MS);
  // What a pull has brought stands in no list yet.
  for (const { id } of workspaces.filter(({ rootPath }) => rootPath)) await ports.sessions.reconcileProject(id);
  // A share package takes no drafts along, so for it the answer is always no.
  const isWritten = (id: string) => isPersonal && Object.hasOwn(options.drafts?.agent ?? {}, id);
  const withSessions = targets.filter((one) => !one.leavesOutSessions).map(({ workspace }) => workspace);
  const packer = createSessionPacker(ports, { mode, workspaces: withSessions, sessionIds, isWritten });
  const projectNews: string[] = [];
  // Filled by `staysHere` as a side effect of its answer, and read for the warning near the end. A
  // set, because the same file may be asked about twice, when counting and when packing, and
  // should be named once.
  const leftSkillFiles = new Set<string>();
  /** Without a pass phrase keys stay here. */
  function staysHere(skill: string, name: string): boolean {
    if (passphrase !== undefined || !isSecretFile(name)) return false;
    leftSkillFiles.add(`${skill}/${name}`);
    return true;
  }
  // Empty for a share package, so neither the files of projects nor the allowed presets further
  // down get into one.
  const projects = isPersonal && !options.leavesOutProjectFiles ? workspaces.filter(({ rootPath }) => rootPath) : [];
  const ownSources = [
    ...targets.flatMap((target) => (has("skills") ? skillSources(ports, target, staysHere) : [])),
    ...(isPersonal ? workspaces.flatMap((workspace) => workspaceSources(ports, workspace)) : []),
    ...(isPersonal ? personalSources(ports) : []),
    ...(await Promise.all(projects.map(packedProject))).flat(),
  ];
  // A hoisted declaration, hence usable in the list above. Its `tell` hides the outer one: it
  // collects warnings and reports no progress.
  function packedProject({ name, slug, rootPath }: AgentWorkspace): Promise<Source[]> {
    const tell = (folders: string) => projectNews.push(`项目「${name}」里 Git 忽略的文件夹没有备份: ${folders}`);
    const packed = `workspaces/${slug}/${PROJECT_FILES}`;
    return projectSources(ports, { rootPath: rootPath! }, packed, { tell, staysHere });
  }

  const progress = createExportProgress(tell);
  progress.setPhase("preparing");
  const threads = ports.startPackingThreads();
  const packing = { outputPath, passphrase, isForOthers: !isPersonal, signal, progress, threads };
  // The `finally` that ends the threads does not cover this call yet, so a failed opening has to
  // end them here.
  const file = await openPackageFile(packing).catch((error: unknown) => {
    threads?.end();
    throw error;
  });
  // These were gathered before there was a file that could take a warning.
  projectNews.forEach(file.warn);
  // The whole is counted while the first files are packed already.
  if (isPersonal) {
    const all = [...ownSources, ...(has("sessions") ? packer.sources() : [])];
    // Not awaited, and a failed count is swallowed: it costs the total, not the export.
    measure(all, signal).then(progress.setTotal, () => {});
  }
  try {
    progress.setPhase("packing");
    const runtimeArtifacts = has("sessions") ? await packer.pack(file) : undefined;
    const texts = has("sessions") ? await packer.packTexts(file) : undefined;
    await file.add(ownSources);
    const isSealed = passphrase !== undefined;
    for (const target of targets) await packWorkspaceDocuments(ports, file, target, has("mcp"), isSealed);
    for (const project of projects) {
      // Other kinds of approval stay behind, and a project in which no preset is allowed gets no
      // entry at all.
      const allowed = ports.sessions.approvals.allowedIn(project).filter(({ kind }) => kind === "preset");
      if (allowed.length === 0) continue;
      await file.addJson(
        allowed.map(({ value }) => value),
        `workspaces/${project.slug}/${ALLOWED_PRESETS}`,
      );
    }
    await packDocuments(ports, file, (name) => holdsDocument(options, name), { isSealed, staysHere });
    if (leftSkillFiles.size > 0) {
      file.warn(`Skill 里可能含有密钥的文件没有放进包里: ${[...leftSkillFiles].join("、")}`);
    }
    if (isPersonal && options.drafts) {
      await file.addJson(options.drafts, DRAFTS);
      // The drafts are written even if they are empty, but the label needs at least one entry: `{
      // agent: {} }` gives the file and no section.
      if (Object.values(options.drafts).some((texts) => Object.keys(texts).length > 0)) file.sections.add(DRAFTS_LABEL);
    }
    if (isPersonal) for (const label of leftOut(ports)) file.warn(`「${label}」没有放进备份`);
    // Asked after all packing, when the count is final. The error passes through the `catch`
    // below, which drops the empty package.
    if (!isPersonal && file.entryCount() === 0) {
      throw new Error(`没有可以分享的内容${excluded.length > 0 ? "：项目里的内容要用“自选”选中" : ""}`);
    }

    progress.setPhase("finalizing");
    // Built this late because the sections, the session artifacts and the counts of texts come out
    // of the packing.
    const manifest: BackupManifest = {
      mode,
      version: "3.0",
      components: options.components,
      exportedAt: Date.now(),
      sourcePlatform: process.platform,
      sourceArch: process.arch,
      sourceHomeDir: ports.homeDir,
      workspaces: targets.map(({ workspace, skillSlugs, mcpServerNames }) => ({
        ...identityOf(workspace),
        ...(workspace.rootPath && { isProject: true }),
        skillSlugs: skillSlugs ?? "all",
        mcpServerNames: mcpServerNames ?? "all",
      })),
      ...(runtimeArtifacts && { runtimeArtifacts }),
      ...(isPersonal && {
        personal: {
          sections: [...file.sections],
          blobCount: texts?.blobCount ?? 0,
          blobBytes: 0,
          missingBlobs: texts?.missingBlobs ?? 0,
        },
      }),
    };
    if (passphrase !== undefined) progress.setPhase("encrypting");
    const { bytes, entries, warnings } = await file.finish(manifest);
    progress.complete();
    const all = [...excluded.map(({ workspaceName, reason }) => `「${workspaceName}」${reason}`), ...warnings];
    return {
      success: true,
      filePath: outputPath,
      bytes,
      entries,
      encrypted: passphrase !== undefined,
      ...(all.length > 0 && { warnings: all }),
      ...(excluded.length > 0 && { excluded }),
    };
  } catch (error) {
    // Dropped first, whatever the reason. After an abort the error is not passed on, since
    // whichever step was under way may have thrown it.
    await file.drop();
    if (signal.aborted) return { success: false, filePath: "", cancelled: true };
    throw error;
  } finally {
    threads?.end();
  }
}

const identityOf = ({ id, name, slug }: AgentWorkspace) => ({
  workspaceId: id,
  workspaceName: name,
  workspaceSlug: slug,
});

/**
 * Other people get no project unless it is named: its files are a team's already. The person themselves misses none.
 */
function chooseTargets(
  { sessions }: BackupPorts,
  { mode, workspaceSelections: chosen }: BackupExportOptions,
): { targets: Target[]; excluded: NonNullable<Extract<BackupExportResult, { success: true }>["excluded"]> } {
  const all = sessions.listWorkspaces();
  const isLeftOut = ({ storageMode }: AgentWorkspace) => mode === "share" && storageMode === "project";
  // Take two managed workspaces and one project, with nothing selected: a share gets two targets
  // and one exclusion, a personal backup three targets and none. An empty selection counts as no
  // selection. Once something is selected nothing is excluded, so a named project can be shared,
  // and ids that are not in the list drop out silently.
  const targets: Target[] = chosen?.length
    ? chosen.flatMap(({ workspaceId, ...selection }) => {
        const workspace = all.find(({ id }) => id === workspaceId);
        return workspace ? [{ workspace, ...selection }] : [];
      })
    : all.filter((workspace) => !isLeftOut(workspace)).map((workspace) => ({ workspace }));
  const excluded = (chosen?.length ? [] : all.filter(isLeftOut)).map((workspace) => ({
    ...identityOf(workspace),
    reason: PROJECT_REASON,
  }));
  if (targets.length > 0) return { targets, excluded };
  // With no exclusions either, there was no workspace at all or no selected id matched. Otherwise
  // this is a share in which all workspaces are projects.
  if (excluded.length === 0) throw new Error("没有可导出的工作区");
  throw new Error(`没有可导出的工作区：${excluded.length} 个项目工作区已自动排除，请至少保留一个托管工作区`);
}

function skillSources(
  { sessions }: BackupPorts,
  { workspace, skillSlugs }: Target,
  leavesOut: (slug: string, name: string) => boolean,
): Source[] {
  const { configDir, runtimeDir, rootPath, mode } = sessions.storageOf(workspace);
  // Others put links into projects, too.
  const isInReach = (goal: string) => mode === "managed" || isWithin(realpathSync(rootPath), goal);
  const packed = `workspaces/${workspace.slug}/skills`;
  const folders = { skills: "active", "skills-inactive": "inactive" };
  const found = Object.entries(folders).flatMap(([folder, kind]) =>
    namesInFolder(join(configDir, folder))
      .filter((slug) => !skillSlugs || skillSlugs.includes(slug))
      .map((slug) => ({
        path: join(configDir, folder, slug),
        name: `${packed}/${kind}/${slug}`,
        // In a project the goal has to lie under the real path of the root. In a managed workspace
        // it may be anywhere, as long as it holds a skill's text.
        mayLieAt: (goal: string) => isInReach(goal) && hasSkillText(goal),
        leavesOut: (name: string) => leavesOut(slug, name),
      })),
  );
  const overrides = "skill-overrides.json";
  return [...found, { path: join(runtimeDir, overrides), name: `${packed}/${overrides}` }];
}

function workspaceSources({ sessions }: BackupPorts, workspace: AgentWorkspace): Source[] {
  const storage = sessions.storageOf(workspace);
  // Where an earlier version had a session's folder a link leads to it, and the folder goes with the session.
  const isFormerPlace = (name: string) =>
    isSessionUuid(name) && lstatSync(join(storage.configDir, name)).isSymbolicLink();
  // `lstatSync` looks at the link itself, where `statSync` would follow it and never report one.
  // Only names that are session ids are looked up on the disk.
  const names = namesInFolder(storage.configDir).filter((name) => !isFormerPlace(name));
  return workspaceParts(storage, workspace.slug, names);
}

async function packWorkspaceDocuments(
  { sessions }: BackupPorts,
  file: PackageFile,
  { workspace, mcpServerNames }: Target,
  hasServers: boolean,
  isSealed: boolean,
): Promise<void> {
  const { configDir, mode } = sessions.storageOf(workspace);
  // A file that cannot be reached counts as absent and passes without a word, while one that is
  // there but cannot be read or parsed gives a warning. Either way the answer is `undefined` and
  // packing goes on.
  const read = async (name: string): Promise<Record<string, unknown> | undefined> => {
    const path = join(configDir, name);
    try {
      await access(path);
    } catch {
      return undefined;
    }
    try {
      return JSON.parse(await readFile(path, "utf8")) as Record<string, unknown>;
    } catch {
      file.warn(`工作区「${workspace.name}」的 ${name} 无法读取，没有备份`);
      return undefined;
    }
  };
  const folder = `workspaces/${workspace.slug}/config`;
  // For a project this is `false` before anything is read, so its config.json is left alone.
  const config = mode === "managed" && (await read("config.json"));
  if (config) await file.addJson(config, `${folder}/workspace-config.json`);
  // What the person signs in with lies beside a project's own list.
  const signIns = hasServers && isSealed && mode === "project" && (await read("mcp.local.json"));
  if (signIns) await file.addJson(signIns, `${folder}/mcp.local.json`);
  const servers = hasServers ? (await read("mcp.json"))?.["servers"] : undefined;
  if (!servers) return;
  const wanted = Object.entries(servers).filter(([name]) => !mcpServerNames || mcpServerNames.includes(name));
  // Entries go in whole only under a pass phrase. Of servers a, b and c with `mcpServerNames` set
  // to `["b"]`, b alone is left, and without a pass phrase it first passes through both filters.
  const packed = wanted.map(([name, entry]) => [name, isSealed ? entry : withoutServerKeys(withoutSecrets(entry))]);
  await file.addJson({ servers: Object.fromEntries(packed) as unknown }, `${folder}/mcp.json`);
}

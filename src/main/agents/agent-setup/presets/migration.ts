/** Once, the presets of earlier versions are brought into the form of this one, and sessions name theirs exactly. */
import { existsSync, readFileSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile, atomicWriteFileSync, createJsonDocument, ensureFolder } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import type { PresetReference } from "@riziro/shared/presets";
import type { Sessions } from "../../../workplace/sessions";
import { migrateLegacyPresets, referenceById, type LegacyDiagnostic } from "./legacy-presets";
import type { AutomationsPort } from "./rebinding";
import type { PresetUser } from "./references";
import { CONFIG_FILE, LEGACY_FILE } from "./workspace-files";
import { createPresetFileStore } from "./workspace-store";

const VERSION = 3;

export interface PresetMigrationReport {
  version: number;
  status: "completed" | "failed";
  result: "migrated" | "no-history";
  startedAt: string;
  completedAt?: string;
  completedWorkspaces: string[];
  remappedIds: { workspaceSlug: string; oldId: string; newId: string; reason: "builtin-conflict" }[];
  diagnostics: (LegacyDiagnostic & { workspaceSlug: string })[];
  failures: string[];
}

interface MigrationPorts {
  reportPath: string;
  sessions: Pick<Sessions, "listWorkspaces" | "workspaceConfigDir" | "listSessions" | "updateSession">;
  automations: AutomationsPort;
}

/** What failed is tried again at the next start, not in each turn. */
export function createPresetMigration(ports: MigrationPorts) {
  const file = openReport(ports.reportPath);
  let report: PresetMigrationReport | undefined;
  return {
    ensurePresetSystemReady(): PresetMigrationReport {
      if (!report) prepareFolders(ports);
      return (report ??= runPresetMigration(file, ports));
    },

    /** A preset that an earlier version has called so, with nothing else to tell which one it meant. */
    presentIdOf: (slug: string, id: string): string => newIdIn(file.read().value.remappedIds, slug, id) ?? id,

    /**
     * A package of an earlier version brings the presets of a workspace in the form that they had there. They get that of
     * this one before they join those that are here.
     */
    async renew(slug: string, packedConfigDir: string): Promise<void> {
      const path = join(packedConfigDir, LEGACY_FILE);
      const folder = join(packedConfigDir, "presets");
      if (!existsSync(path) || existsSync(join(folder, CONFIG_FILE))) return;
      const known = file.read().value;
      const remappedIds = known.remappedIds ?? [];
      const former = JSON.parse((await readFile(path, "utf8")).trim()) as Record<string, unknown>;
      const migrated = migrateLegacyPresets(
        former,
        slug,
        () => {},
        (id) => newIdIn(remappedIds, slug, id),
      );
      if (!migrated) return;
      const news = remapped(slug, migrated.newIds).filter(({ oldId }) => !newIdIn(remappedIds, slug, oldId));
      if (news.length > 0) {
        const next = { ...known, remappedIds: [...remappedIds, ...news] };
        file.write(next);
        if (report) report = { ...report, remappedIds: next.remappedIds };
      }
      await atomicWriteFile(path, JSON.stringify(migrated.document));
      ensureFolder(folder);
      await createPresetFileStore(() => packedConfigDir).write(slug, "导入", () => ({}));
      await rm(path);
    },
  };
}

type Remapped = PresetMigrationReport["remappedIds"];

const newIdIn = (known: Remapped | undefined, slug: string, id: string) =>
  known?.find(({ workspaceSlug, oldId }) => workspaceSlug === slug && oldId === id)?.newId;

const remapped = (workspaceSlug: string, newIds: ReadonlyMap<string, string>): Remapped =>
  Array.from(newIds, ([oldId, newId]) => ({ workspaceSlug, oldId, newId, reason: "builtin-conflict" }));

const openReport = (path: string) =>
  createJsonDocument<Partial<PresetMigrationReport>>({
    path,
    initial: () => ({}),
    parse(stored) {
      if (!isRecord(stored)) throw new Error("no report");
      return stored;
    },
  });

/** Earlier versions made no folder for presets, and without it none can be stored. */
function prepareFolders({ sessions }: MigrationPorts): void {
  for (const { slug, rootPath } of sessions.listWorkspaces()) {
    if (rootPath) continue;
    try {
      ensureFolder(join(sessions.workspaceConfigDir(slug)!, "presets"));
    } catch (error) {
      console.warn(`[Agent 预设] 无法创建预设目录 (${slug}):`, error);
    }
  }
}

function runPresetMigration(
  file: ReturnType<typeof openReport>,
  { sessions, automations }: MigrationPorts,
): PresetMigrationReport {
  const earlier = file.read().value;
  if (earlier.version === VERSION && earlier.status === "completed") return earlier as PresetMigrationReport;

  const now = new Date().toISOString();
  const report: PresetMigrationReport = {
    version: VERSION,
    status: "failed",
    result: "no-history",
    startedAt: earlier.startedAt ?? now,
    completedWorkspaces: [],
    // A session that still names an old id may have been left over by a try that was cut off.
    remappedIds: earlier.version === VERSION ? (earlier.remappedIds ?? []) : [],
    diagnostics: [],
    failures: [],
  };
  const workspaces = sessions.listWorkspaces();
  const failedSlugs = new Set<string>();
  const newIdOf = (slug: string, id: string) => newIdIn(report.remappedIds, slug, id);

  for (const { slug, rootPath } of workspaces) {
    const path = join(sessions.workspaceConfigDir(slug) ?? "", LEGACY_FILE);
    if (rootPath || !existsSync(path)) continue;
    const note = (diagnostic: LegacyDiagnostic) => report.diagnostics.push({ workspaceSlug: slug, ...diagnostic });
    try {
      const content = readFileSync(path);
      const former = JSON.parse(content.toString().trim()) as Record<string, unknown>;
      const migrated = migrateLegacyPresets(former, slug, note, (id) => newIdOf(slug, id));
      if (!migrated) continue;
      const news = remapped(slug, migrated.newIds).filter(({ oldId }) => !newIdOf(slug, oldId));
      if (news.length > 0) {
        report.remappedIds.push(...news);
        // Once the old ids are gone from the workspace's file, nothing else tells which preset a session means.
        file.write(report);
      }
      if (JSON.stringify(migrated.document) !== JSON.stringify(former)) {
        const backup = `${path}.before-v${VERSION}`;
        if (!existsSync(backup)) atomicWriteFileSync(backup, content);
        atomicWriteFileSync(path, JSON.stringify(migrated.document, null, 2));
        report.result = "migrated";
      }
      migrated.diagnostics.forEach(note);
      report.completedWorkspaces.push(slug);
    } catch (error) {
      failedSlugs.add(slug);
      report.failures.push(`${slug}: ${(error as Error).message}`);
    }
  }

  const bind = (users: readonly PresetUser[], store: (id: string, reference: PresetReference) => unknown) => {
    for (const { id, workspaceId, presetId, presetReference } of users) {
      if (!presetId || presetReference) continue;
      const slug = workspaces.find((workspace) => workspace.id === workspaceId)?.slug;
      // An old id gets its meaning when the presets of its workspace have been brought over.
      if (slug && failedSlugs.has(slug)) continue;
      try {
        if (!slug) throw new Error(`引用 ${presetId} 缺少可确认的 workspaceSlug，保留裸引用待处理`);
        const { presetVersion: _, ...reference } = referenceById(newIdOf(slug, presetId) ?? presetId, slug);
        store(id, reference);
      } catch (error) {
        report.failures.push((error as Error).message);
      }
    }
  };
  bind(sessions.listSessions(true), (id, presetReference) =>
    sessions.updateSession(id, { presetId: presetReference.presetId, presetReference }, { inPassing: true }),
  );
  bind(automations.listAutomations(), (id, presetReference) =>
    automations.rebindAutomation(id, presetReference, { inPassing: true }),
  );

  if (report.failures.length === 0) {
    report.status = "completed";
    report.completedAt = new Date().toISOString();
  }
  file.write(report);
  return report;
}

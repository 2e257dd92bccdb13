/*
 * Renders what a parsed package contains, with the controls that decide where its parts go.
 * Nothing is stored here: the preview is plain input, while the mappings and the conflict choice
 * live in the wizard, and the controls write back through mapWorkspace, mapPath and
 * setConflictResolution. Such a write renders the page again, so the notes about projects,
 * sessions and conflicts follow the choice just made. Several sections depend on optional fields,
 * since a package may lack a workspace list or a personal part.
 */
import { sizeText } from "@riziro/shared";
import type { BackupImportPreview } from "@riziro/shared/messages";
import { RadioChoice } from "../../ui/radio-choice";
import { Select } from "../../ui/select";
import { TextField } from "../../ui/text-field";
import { ThingsToKnow } from "../../ui/things-to-know";
import type { useMigrationImport, WorkspaceMapping } from "./use-migration-import";

/**
 * Derived from the hook's return value, so a change to what the hook returns is type-checked here
 * without a second declaration.
 */
type Wizard = ReturnType<typeof useMigrationImport>;

/**
 * Formats in the time zone of this computer, so an export made near midnight elsewhere can show
 * the neighbouring day.
 */
const dateOf = (time: number) => new Date(time).toLocaleDateString("zh-CN");

/** What a package holds, and how it is to land here. */
export function PackagePreview({ preview, wizard }: { preview: BackupImportPreview; wizard: Wizard }) {
  const { workspaces, pathCheckResults, crossPlatform, personal } = preview;
  // Joins a packed workspace to the person's choice by slug. It yields undefined when there is no
  // mapping, which WorkspaceRow then shows as "skip".
  const mappingOf = ({ workspaceSlug }: PackedWorkspace) =>
    wizard.workspaceMappings.find(({ sourceSlug }) => sourceSlug === workspaceSlug);
  // Only workspaces that bring a project folder matter for the two notes about folders; without a
  // workspace list both notes stay away.
  const projects = (workspaces ?? []).filter(({ bringsProject }) => bringsProject);
  // Splits the projects by the action chosen now, in the order of the two names. If three
  // workspaces bring projects and are set to create, merge and skip, each list gets one and the
  // skipped one appears in neither. The cast is needed because map returns an array of unknown
  // length.
  const [newProjects, merged] = (["create", "merge"] as const).map((action) =>
    projects.filter((one) => mappingOf(one)?.action === action),
  ) as [PackedWorkspace[], PackedWorkspace[]];
  return (
    <div className="flex flex-col gap-5">
      <PackageSummary preview={preview} />
      {personal?.available && personal.sections.length > 0 && (
        <p className="text-caption wrap-anywhere text-muted-foreground">还包括：{personal.sections.join("、")}</p>
      )}
      {personal && personal.replaces.length > 0 && (
        <p className="text-control wrap-anywhere">
          这里的这些设置会换成包里的：<strong>{personal.replaces.join("、")}</strong>。原来的会保存一份，可以找回。
        </p>
      )}
      {crossPlatform && (
        <p className="text-caption text-muted-foreground">
          这个包来自另一种操作系统，其中的程序和路径在这里可能需要调整。
        </p>
      )}
      <ThingsToKnow texts={personal?.warnings ?? []} />
      {newProjects.length > 0 && (
        <p className="text-caption wrap-anywhere text-muted-foreground">
          项目文件夹会放到 {preview.projectsFolder} 里。
        </p>
      )}
      {merged.length > 0 && (
        <p className="text-caption wrap-anywhere text-muted-foreground">
          合并时不会带来项目文件夹里的文件：{merged.map(({ workspaceName }) => workspaceName).join("、")}
          。需要这些文件时，请选择“新建工作区”。
        </p>
      )}
      {workspaces && (
        <section aria-label="工作区" className="flex flex-col gap-3">
          <h3 className="text-control font-semibold">工作区</h3>
          {workspaces.map((workspace) => (
            <WorkspaceRow
              key={workspace.workspaceSlug}
              name={workspace.workspaceName}
              targets={preview.localWorkspaces}
              mapping={mappingOf(workspace)}
              isNameTaken={wizard.nameTakenFor.includes(workspace.workspaceSlug)}
              onChange={(patch) => wizard.mapWorkspace(workspace.workspaceSlug, patch)}
            />
          ))}
        </section>
      )}
      {preview.agentSessionCount > 0 && wizard.workspaceMappings.some(({ action }) => action === "skip") && (
        <p className="text-caption text-muted-foreground">
          {wizard.workspaceMappings.every(({ action }) => action === "skip")
            ? "没有要导入的工作区，所以 Agent 会话也不会导入。"
            : "选择“不导入”的工作区，它的会话会放进第一个导入的工作区。"}
        </p>
      )}
      {wizard.hasConflicts && (
        <RadioChoice
          label="同名的 Skills 和 MCP 服务器"
          options={[
            { value: "overwrite", label: "用包里的", description: "原来的会保存一份，可以找回" },
            { value: "keep", label: "保留这里的" },
          ]}
          value={wizard.conflictResolution}
          onChange={wizard.setConflictResolution}
        />
      )}
      {pathCheckResults.length > 0 && (
        <section aria-label="附加的文件夹" className="flex flex-col gap-2">
          <h3 className="text-control font-semibold">附加的文件夹和文件</h3>
          <p className="text-caption text-muted-foreground">Agent 可以读写填在这里的内容。</p>
          {pathCheckResults.map(({ path, suggested }) => (
            <TextField
              key={path}
              label={path}
              value={wizard.pathMappings[path] ?? ""}
              placeholder={suggested ? `留空则不附加，例如 ${suggested}` : "留空则不附加"}
              onChange={(target) => wizard.mapPath(path, target.trim() === "" ? null : target)}
            />
          ))}
        </section>
      )}
      <p className="text-caption text-muted-foreground">
        定时任务、机器人、MCP 服务器和 Skills 导入后是关闭的，由你确认后再启用。
      </p>
    </div>
  );
}

function PackageSummary({ preview }: { preview: BackupImportPreview }) {
  const { manifest, agentSessionCount, chatConversationCount, workspaces, personal } = preview;
  // Only a missing workspace list falls back to the preview's own skillNames; an empty list stays
  // empty. Names are not merged across workspaces, so [a, b] in one and [b] in another count as 3.
  const skills = workspaces?.flatMap(({ skillNames }) => skillNames) ?? preview.skillNames ?? [];
  // some gives false rather than undefined for an empty list, so hasMcp is consulted only when the
  // package has no workspace list at all.
  const hasServers = workspaces?.some(({ mcpServerNames }) => mcpServerNames.length > 0) ?? preview.hasMcp;
  // The mode tells a personal backup from a share only when there is a workspace list; otherwise
  // the package is named after the one workspace in its manifest.
  const source = workspaces
    ? manifest.mode === "personal"
      ? "个人备份"
      : "分享包"
    : (manifest.workspaceName ?? "未知工作区");
  // A condition that fails leaves false, null or undefined in the array, and the filter keeps just
  // the texts. Each text also serves as its React key, which works because every line starts with
  // a different label.
  const items = [
    agentSessionCount > 0 && `Agent 会话：${agentSessionCount} 个`,
    chatConversationCount > 0 && `Chat 对话：${chatConversationCount} 个`,
    skills.length > 0 && `Skills：${skills.length} 个`,
    hasServers && "MCP 配置：已包含",
    manifest.components.includes("channels") && "模型渠道：已包含",
    manifest.components.includes("chattools") && "Chat 工具：已包含",
    personal && personal.blobBytes > 0 && `会话原文：${sizeText(personal.blobBytes, "short")}`,
  ].filter((item) => typeof item === "string");
  return (
    <section className="flex flex-col gap-2 rounded-md bg-muted px-4 py-3 text-control">
      <p className="font-medium">
        包内容来自：{source}（{dateOf(manifest.exportedAt)}）
      </p>
      <ul className="grid grid-cols-2 gap-x-4 gap-y-1 text-muted-foreground max-sm:grid-cols-1">
        {items.map((item) => (
          <li key={item}>{item}</li>
        ))}
      </ul>
    </section>
  );
}

/**
 * The list is optional in the preview, so undefined has to be stripped before its element type can
 * be taken.
 */
type PackedWorkspace = NonNullable<BackupImportPreview["workspaces"]>[number];

interface WorkspaceRowProps {
  name: string;
  targets: BackupImportPreview["localWorkspaces"];
  /**
   * Undefined when the wizard has no entry for this workspace.
   */
  mapping: WorkspaceMapping | undefined;
  isNameTaken: boolean;
  /**
   * Takes only the fields that change; the wizard merges them into the mapping, so the others
   * survive.
   */
  onChange(patch: Partial<WorkspaceMapping>): void;
}

/**
 * Lets one select carry both the action and the target. Workspace "w7" gets the value "merge:w7",
 * and cutting off the six characters of the prefix gives "w7" back. An id that contains a colon
 * survives too, since only the front is cut. The plain values "create" and "skip" must never begin
 * with this prefix.
 */
const MERGE = "merge:";

function WorkspaceRow({ name, targets, mapping, isNameTaken, onChange }: WorkspaceRowProps) {
  // The name field below shows only for "create". A typed name stays in the mapping while another
  // action is chosen, so it is there again when the person returns to "create".
  const { action = "skip", targetWorkspaceId = "" } = mapping ?? {};
  return (
    <div className="flex flex-wrap items-center gap-2">
      <span className="min-w-0 flex-1 basis-32 text-control wrap-anywhere">{name}</span>
      <span className="max-w-64 min-w-40">
        <Select<string>
          aria-label={`${name} 怎样导入`}
          options={[
            { value: "create", label: "新建工作区" },
            { value: "skip", label: "不导入" },
            ...targets.map((target) => ({ value: MERGE + target.id, label: `合并到「${target.name}」` })),
          ]}
          value={action === "merge" ? MERGE + targetWorkspaceId : action}
          onChange={(chosen) =>
            onChange(
              chosen.startsWith(MERGE)
                ? { action: "merge", targetWorkspaceId: chosen.slice(MERGE.length) }
                : { action: chosen as "create" | "skip" },
            )
          }
        />
      </span>
      {mapping?.action === "create" && (
        <span className="w-44">
          <TextField
            aria-label={`${name} 的新名称`}
            value={mapping.newWorkspaceName ?? ""}
            error={isNameTaken ? "这个名称已被使用，请换一个" : undefined}
            onChange={(newWorkspaceName) => onChange({ newWorkspaceName })}
          />
        </span>
      )}
    </div>
  );
}

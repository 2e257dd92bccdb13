/** The plain files of a workspace that travel, with their names in a package. Both ways read this list. */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { rootPlaceOf } from "@riziro/storage/root";
import type { WorkspaceStorage } from "@riziro/storage/workspaces";

interface WorkspacePart {
  name: string;
  path: string;
  section: string;
}

/** `names`: what else lies in the workspace's folder, here or in the package. */
export function workspaceParts(storage: WorkspaceStorage, slug: string, names: readonly string[]): WorkspacePart[] {
  const { mode, configDir, runtimeDir } = storage;
  const isProject = mode === "project";
  const part = (section: string, name: string, ...path: string[]) => ({
    section,
    name: `workspaces/${slug}/${name}`,
    path: join(configDir, ...path),
  });
  const others = names.filter(
    (name) => !named.has(name) && rootPlaceOf(`agent-workspaces/${slug}/${name}`)?.kind === "own",
  );
  return [
    { ...part("工作区文件", "workspace-files"), path: join(runtimeDir, "workspace-files") },
    part("工作区记忆", "memory", ...(isProject ? ["memory"] : [".riziro", "memory"])),
    part("工作区记忆", "config/workspace-profile.md", isProject ? "profile.md" : "workspace-profile.md"),
    part("工作区预设", "config/agent-presets.json", "agent-presets.json"),
    part("工作区预设", "config/presets", "presets"),
    ...(isProject ? [] : others.map((name) => part("工作区文件", `others/${name}`, name))),
  ];
}

const named = new Set(["workspace-files", ".riziro", "workspace-profile.md", "agent-presets.json", "presets"]);

export function namesInFolder(path: string): string[] {
  try {
    return readdirSync(path);
  } catch {
    return [];
  }
}

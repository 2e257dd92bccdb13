/*
 * Paths are only joined here from the mode and the config folder; the disk is not looked at, so a
 * returned place may not exist.
 */
import { join } from "node:path";
import type { WorkspaceStorage } from "@riziro/storage/workspaces";

/** Where a workspace keeps what outlives its sessions. */
export function memoryPlacesOf({ mode, configDir }: WorkspaceStorage) {
  const isProject = mode === "project";
  // With a configDir of /w, a project gets /w/memory, and any other mode gets /w/.riziro/memory.
  const autoMemoryDir = isProject ? join(configDir, "memory") : join(configDir, ".riziro", "memory");
  const workspaceContextDir = join(configDir, "workspace-files", ".context");
  return {
    workspaceContextDir,
    workspaceProfile: join(configDir, isProject ? "profile.md" : "workspace-profile.md"),
    legacyWorkspaceProfile: join(configDir, isProject ? "workspace-profile.md" : "CLAUDE.md"),
    autoMemoryDir,
    autoMemoryIndex: join(autoMemoryDir, "MEMORY.md"),
    memoryArchiveDir: join(workspaceContextDir, "memory-archive"),
  };
}

/** What takes room on the disk, as a person sees it. Whatever lies in the root belongs to exactly one of these. */
import { createHash } from "node:crypto";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@riziro/storage/files";
import { rootPlaces, type ConfigLayout } from "@riziro/storage/root";

type PlaceName = keyof typeof rootPlaces;

interface Category {
  readonly label: string;
  readonly places: readonly PlaceName[];
}

/** In the order in which they are shown. */
export const categories = {
  workspaces: { label: "工作区文件", places: ["agentWorkspacesDir"] },
  "agent-sessions": {
    label: "Agent 会话记录",
    places: ["agentSessionsDir", "agentTurnNotesDir", "attachmentBackupsDir", "visualizationsDir", "handoffsDir"],
  },
  "session-blobs": { label: "会话长文本", places: ["blobsDir"] },
  conversations: { label: "聊天对话与附件", places: ["conversationsDir", "attachmentsDir"] },
  "sdk-config": { label: "SDK 会话数据", places: ["sdkConfigDir"] },
  "agent-checkpoints": { label: "文件检查点", places: ["agentCheckpointsDir", "agentRewindDir"] },
  "shadow-git": { label: "文件改动历史", places: ["shadowGitDir"] },
  browser: { label: "窗口与浏览器数据", places: ["browserProfileDir"] },
  "temp-files": { label: "临时预览/安装文件", places: ["installersDir"] },
  caches: { label: "缓存与日志", places: ["applicationDir", "defaultSkillsDir", "defaultSkillsHistoryDir"] },
  replaced: { label: "导入前的版本", places: ["replacedDir"] },
  other: { label: "设置、记忆与其他", places: [] },
} satisfies Record<string, Category>;

export type CategoryKey = keyof typeof categories;

const keyByPath = new Map(
  Object.entries(categories).flatMap(([key, { places }]) =>
    (places as readonly PlaceName[]).map((place) => [rootPlaces[place].path, key as CategoryKey] as const),
  ),
);

/**
 * Files that were made for looking at. Other programs clean this folder too, and another Riziro, with other data, has
 * one beside it.
 */
export const previewDir = ({ configDir }: Pick<ConfigLayout, "configDir">): string =>
  join(temporaryFolder("riziro-preview"), createHash("sha256").update(configDir).digest("hex").slice(0, 12));

/** The paths that make up each category, also those that no part of the program knows. */
export async function pathsByCategory(layout: ConfigLayout): Promise<Map<CategoryKey, string[]>> {
  const found = new Map(Object.keys(categories).map((key) => [key as CategoryKey, [] as string[]]));
  const application = rootPlaces.applicationDir.path;
  const namesIn = (path: string) => readdir(path).catch((): string[] => []);
  const names = (await namesIn(layout.configDir)).filter((name) => name !== application);
  const inApplication = (await namesIn(layout.applicationDir)).map((name) => `${application}/${name}`);
  for (const path of names) found.get(keyByPath.get(path) ?? "other")!.push(join(layout.configDir, path));
  for (const path of inApplication) found.get(keyByPath.get(path) ?? "caches")!.push(join(layout.configDir, path));
  found.get("temp-files")!.push(previewDir(layout));
  return found;
}

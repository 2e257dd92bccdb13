import type { RootPlace } from "@riziro/storage/root";
import type { BackupManifest } from "@riziro/shared/messages";

/** What lies in a project's folder, in the workspace's folder of a package. */
export const PROJECT_FILES = "project";
export const PROJECT_FILES_LABEL = "项目文件";

/** What the person had allowed the presets of their project, in the workspace's folder of a package. */
export const ALLOWED_PRESETS = "config/allowed-presets.json";

export const DRAFTS_LABEL = "未发送的草稿";
export const DRAFTS = "personal/config/drafts.json";

/** Where the files of a place in the root lie in a package. */
export const packedNameOf = ({ path }: RootPlace): string => `personal/config/${path}`;

/** What is made for others has nothing of the person's alone, and what others have made changes nothing of that. */
export function holdsDocument(
  { mode, components }: Pick<BackupManifest, "mode" | "components">,
  name: string,
): boolean {
  if (name === "config/channels.json") return components.includes("channels");
  if (name === "config/chat-tools.json") return components.includes("chattools");
  return mode === "personal";
}

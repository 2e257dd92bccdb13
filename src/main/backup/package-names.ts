import type { RootPlace } from "@riziro/session-store/root";
import type { BackupManifest } from "@riziro/shared/messages";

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

/** A file that the host holds until its message is sent stands in the message under such a path. */
import type { HeldFile } from "../messages";

const PREFIX = "held:";

export const isHeld = (localPath: string) => localPath.startsWith(PREFIX);
export const heldPathOf = ({ sessionId, id }: HeldFile) => `${PREFIX}${sessionId}/${id}`;

export function heldFileAt(localPath: string): HeldFile {
  const end = localPath.lastIndexOf("/");
  return { sessionId: localPath.slice(PREFIX.length, end), id: localPath.slice(end + 1) };
}

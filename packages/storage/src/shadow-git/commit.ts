/** What git is told of a commit. */
import { isLink } from "../files";
import type { StoredVersion } from "./records";
import { EMPTY_TREE } from "./trees";

/** A root's tree, as an earlier one and what differs from that. */
export interface TreeDelta {
  rootId: string;
  treeSha: string;
  files: ReadonlyMap<string, StoredVersion | null>;
}

export const WHO = "Riziro <riziro@localhost>";

export const gitModeOf = (file: StoredVersion) => (isLink(file) ? "120000" : file.mode & 0o100 ? "100755" : "100644");
const octalOf = (character: string) => `\\${(character.charCodeAt(0) & 0xff).toString(8).padStart(3, "0")}`;

/** Git answers with the whole tree, the roots' trees and the commit, a line each. */
export function commitCommands(
  ref: string,
  parent: string | undefined,
  message: string,
  roots: readonly TreeDelta[],
): string {
  const committer = `committer ${WHO} ${Math.floor(Date.now() / 1000)} +0000`;
  const lines = [`commit ${ref}`, "mark :1", committer, `data ${Buffer.byteLength(message)}`, message];
  if (parent) lines.push(`from ${parent}`);
  lines.push("deleteall");
  for (const { rootId, treeSha, files } of roots) {
    const quoted = (path: string) => `"roots/${rootId}/${path.replace(/["\\\n\udc80-\udcff]/gu, octalOf)}"`;
    if (treeSha !== EMPTY_TREE) lines.push(`M 040000 ${treeSha} roots/${rootId}`);
    // Removals first: a folder may stand where a file stood.
    for (const [path, file] of files) if (!file) lines.push(`D ${quoted(path)}`);
    for (const [path, file] of files) {
      if (file) lines.push(`M ${gitModeOf(file)} ${file.sha} ${quoted(path)}`);
    }
  }
  lines.push('ls ""', ...roots.map(({ rootId }) => `ls "roots/${rootId}"`), "", "get-mark :1", "");
  return lines.join("\n");
}

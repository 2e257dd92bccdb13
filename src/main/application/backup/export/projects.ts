/** The files of projects, without what their tools make again. */
import { dirname, join, relative, sep } from "node:path";
import type { WorkspaceStorage } from "@riziro/storage/workspaces";
import { nameSome } from "@riziro/shared";
import { PROJECT_FILES_LABEL } from "../package-names";
import type { BackupPorts } from "../ports";
import type { Source, StaysHere } from "./package-file";

/** Often huge, and bound to the place where they were made. */
const MADE_BY_TOOLS = new Set(["node_modules", ".venv", "venv", "__pycache__"]);
/** In our own folder there. Sessions are packed for themselves, and the rest is of this computer alone. */
const OURS_LEFT_OUT = /^(sessions|blobs|mcp\.local\.json.*)$/;

export async function projectSources(
  { ignoredFoldersIn }: BackupPorts,
  { rootPath }: Pick<WorkspaceStorage, "rootPath">,
  name: string,
  { tell, staysHere }: { tell(folders: string): void; staysHere: StaysHere },
): Promise<Source[]> {
  // A repository around the project may ignore all of it, which says nothing about what is in it.
  const ignored = (await ignoredFoldersIn(rootPath)).filter((folder) => folder !== ".");
  const ignoredPaths = new Set(ignored.map((folder) => join(rootPath, folder)));
  const ours = join(rootPath, ".riziro");
  function isKeyOfSkill(one: string, path: string): boolean {
    const [folder, skill] = relative(ours, path).split(sep);
    return /^skills/.test(folder!) && skill !== undefined && staysHere(skill, one);
  }
  const isLeftOut = (one: string, path: string) =>
    ignoredPaths.has(path) || (dirname(path) === ours && OURS_LEFT_OUT.test(one)) || isKeyOfSkill(one, path);
  const told = ignored.filter(
    (folder) => !MADE_BY_TOOLS.has(folder.split("/").at(-1)!) && !folder.startsWith(".riziro"),
  );
  if (told.length > 0) tell(nameSome(told, "个"));
  const source = (path: string, left: (name: string, path: string, isTop: boolean) => boolean): Source => ({
    path: join(rootPath, path),
    name: join(name, path).replaceAll("\\", "/"),
    mayLieAt: () => path === ".",
    section: PROJECT_FILES_LABEL,
    leavesOut: (one, isTop, at) => left(one, at, isTop),
  });
  // Somebody may commit meanwhile: what is named goes first, and then all that it could name.
  return [
    source(".", (one, path, isTop) => (isTop && one === ".git") || MADE_BY_TOOLS.has(one) || isLeftOut(one, path)),
    source(".git", (one, _, isTop) => (isTop && one === "objects") || one.endsWith(".lock")),
    source(".git/objects", (one) => one.startsWith("tmp_")),
  ];
}

/** Trees as git keeps them, read and changed without it. */
import { createHash } from "node:crypto";
import { onDisk } from "../files";
import type { Replacement } from "./records";

export const EMPTY_TREE = "4b825dc642cb6eb9a060e54bf8d69288fbee4904";

/** In names each byte is a character, because git sorts them by their bytes. */
export interface Tree {
  /** Unknown since something in it has changed. */
  id?: string | undefined;
  inside: Map<string, Tree | TreeFile>;
}

interface TreeFile {
  id: string;
  mode: string;
}

const ENTRY = /0*(\d+) (\w+) (\w+)\t(?:([^\0]*)\/)?([^\0]+)\0/g;

export const objectIdOf = (kind: string, bytes: Uint8Array) =>
  createHash("sha1").update(`${kind} ${bytes.length}\0`).update(bytes).digest("hex");

const isTree = (entry: Tree | TreeFile | undefined): entry is Tree => entry !== undefined && "inside" in entry;

/** From what "git ls-tree -r -t -z" prints: a folder stands before what is in it. */
export function readTree(listing: Buffer): Tree {
  const whole: Tree = { inside: new Map() };
  const folders = new Map([["", whole]]);
  for (const [, mode = "", kind, id = "", folder = "", name = ""] of listing.toString("latin1").matchAll(ENTRY)) {
    const entry = kind === "tree" ? { id, inside: new Map() } : { id, mode };
    folders.get(folder)!.inside.set(name, entry);
    if (isTree(entry)) folders.set(folder ? `${folder}/${name}` : name, entry);
  }
  return whole;
}

/** Without a file, the one that is there goes: nothing else may be there. */
export function putFile(tree: Tree, path: string, file: TreeFile | undefined): void {
  const bytes = onDisk(path);
  put(tree, (typeof bytes === "string" ? Buffer.from(bytes) : bytes).toString("latin1").split("/"), file);
}

function put(tree: Tree, [name = "", ...rest]: string[], file: TreeFile | undefined): void {
  const known = tree.inside.get(name);
  tree.id = undefined;
  const inner = isTree(known) ? known : { inside: new Map() };
  if (rest.length > 0) put(inner, rest, file);
  const entry = rest.length === 0 ? file : inner.inside.size > 0 ? inner : undefined;
  if (entry) tree.inside.set(name, entry);
  else tree.inside.delete(name);
}

/** Each tree inside that has changed gets its id too. `save` is told of all these. */
export function idOf(tree: Tree, save?: (id: string, bytes: Buffer) => void): string {
  if (tree.id) return tree.id;
  const entries = [...tree.inside].map(([name, entry]) =>
    isTree(entry) ? { name, mode: "40000", id: idOf(entry, save), rank: `${name}/` } : { name, ...entry, rank: name },
  );
  entries.sort((one, other) => (one.rank < other.rank ? -1 : 1));
  const bytes = Buffer.concat(
    entries.flatMap(({ mode, name, id }) => [Buffer.from(`${mode} ${name}\0`, "latin1"), Buffer.from(id, "hex")]),
  );
  tree.id = objectIdOf("tree", bytes);
  save?.(tree.id, bytes);
  return tree.id;
}

/** The ids of the trees inside a folder, by their names. */
export function treesIn(tree: Tree, folder: string): ReadonlyMap<string, string> {
  const found = tree.inside.get(folder);
  const entries = isTree(found) ? [...found.inside] : [];
  return new Map(entries.flatMap(([name, entry]) => (isTree(entry) ? [[name, idOf(entry)]] : [])));
}

/** The files that the second tree has at its paths, and the first has not. */
export function replacementsIn(one: Tree | undefined, other: Tree, folder = ""): (Replacement & { path: string })[] {
  return [...other.inside].flatMap(([name, entry]) => {
    const former = one?.inside.get(name);
    if (former?.id !== undefined && former.id === entry.id) return [];
    if (!isTree(entry) && entry.mode === "120000") return [];
    const path = folder + name;
    if (!isTree(entry)) return { path, sha: entry.id, ...(former && !isTree(former) && { former: former.id }) };
    return replacementsIn(isTree(former) ? former : undefined, entry, `${path}/`);
  });
}

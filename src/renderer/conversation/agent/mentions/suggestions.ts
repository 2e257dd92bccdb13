/** What a list of suggestions shows, and how keys move through it. */
import type { WorkspaceFileEntry } from "@riziro/shared/messages";
import { byName } from "../../../lib/by-name";
import { legiblePath } from "../../../lib/display-path";

export interface Suggestion {
  id: string;
  label: string;
  icon: "file" | "folder" | "session" | "skill" | "mcp" | "goal" | "compact";
  description?: string;
  /** The heading that it stands under. */
  group: string;
  children?: Suggestion[];
  /** A command with nothing behind it: Enter sends it once it is written out. */
  isWhole?: boolean;
}

export interface SuggestionRow extends Suggestion {
  depth: number;
}

export function visibleRows(
  suggestions: readonly Suggestion[],
  expanded: ReadonlySet<string>,
  depth = 0,
): SuggestionRow[] {
  return suggestions.flatMap((suggestion) => [
    { ...suggestion, depth },
    ...(expanded.has(suggestion.id) ? visibleRows(suggestion.children ?? [], expanded, depth + 1) : []),
  ]);
}

/** Rows for each of two groups: in proportion, and for neither none. */
export function splitMentionEntryBudget(first: number, second: number, budget: number): [number, number] {
  if (first + second <= budget) return [first, second];
  const share = Math.floor((budget * first) / (first + second));
  const fair = first > 0 && second > 0 && budget >= 2 ? Math.min(Math.max(share, 1), budget - 1) : share;
  return [fair, budget - fair];
}

const parentOf = (path: string) => path.replace(/(^|[\\/])[^\\/]*$/, "");

function suggestionOf({ name, path, type }: WorkspaceFileEntry, group: string): Suggestion {
  return { id: path, label: legiblePath(name), icon: type === "dir" ? "folder" : "file", group };
}

/** Hits stand side by side in the order of their rank, so that Enter takes the best, and not the folder it lies in. */
export const listFileHits = (entries: readonly WorkspaceFileEntry[], group: string): Suggestion[] =>
  entries.map((entry) => ({ ...suggestionOf(entry, group), description: legiblePath(parentOf(entry.path)) }));

const rankOf = ({ name, type }: WorkspaceFileEntry) => (name.startsWith(".") ? 2 : 0) + (type === "dir" ? 0 : 1);

/** For browsing: folders first and hidden things last, each with what is known to lie in it. */
export function buildFileMentionTree(entries: readonly WorkspaceFileEntry[], group: string): Suggestion[] {
  const sorted = entries.toSorted((a, b) => rankOf(a) - rankOf(b) || byName(a, b));
  const nodes = new Map(sorted.map((entry) => [entry.path, suggestionOf(entry, group)]));
  const roots: Suggestion[] = [];
  for (const node of nodes.values()) {
    const parent = nodes.get(parentOf(node.id));
    if (parent && parent !== node) (parent.children ??= []).push(node);
    else roots.push(Object.assign(node, { description: legiblePath(parentOf(node.id)) }));
  }
  return roots;
}

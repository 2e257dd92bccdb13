/** What git prints with `-z`, as records. Names may hold anything but that zero. */

export interface StatusEntry {
  path: string;
  kind: "modified" | "deleted" | "added" | "untracked";
  renamedFrom?: string;
  isConflicted?: boolean;
  isSubmodule?: true;
}

export type LineCounts = Map<string, { additions: number; deletions: number }>;

/** How many fields stand before the path in each kind of record of `status --porcelain=v2`. */
const FIELDS_BEFORE_PATH: Readonly<Record<string, number>> = { "1": 8, "2": 9, u: 10, "?": 1 };

/** Each file against the last commit. Of a submodule, which is a repository of its own, only at which commit it is. */
export function parseStatus(output: string): StatusEntry[] {
  const records = output.split("\0");
  const entries: StatusEntry[] = [];
  for (let index = 0; index < records.length; index++) {
    const fields = records[index]!.split(" ");
    const [type = "", states = "", submodule = ""] = fields;
    if (!Object.hasOwn(FIELDS_BEFORE_PATH, type)) continue;
    const path = fields.slice(FIELDS_BEFORE_PATH[type]).join(" ");
    const source = type === "2" ? records[++index]! : undefined;
    const renamedFrom = states.includes("R") ? source : undefined;
    const kindOfEntry = submodule.startsWith("S") && { isSubmodule: true as const };
    if (type === "?") entries.push({ path, kind: "untracked" });
    else if (states === "AD" || states === "CD") continue;
    // "DU" and "UA": the last commit knows nothing of them.
    else if (type === "u")
      entries.push({ path, kind: /DU|UA/.test(states) ? "added" : "modified", isConflicted: true });
    else if (states.includes("D")) entries.push({ path: renamedFrom ?? path, kind: "deleted", ...kindOfEntry });
    else if (renamedFrom) entries.push({ path, kind: "modified", renamedFrom, ...kindOfEntry });
    else entries.push({ path, kind: /[AC]/.test(states) ? "added" : "modified", ...kindOfEntry });
  }
  return entries;
}

/** `--name-status` between two commits. */
export function parseNameStatus(output: string): StatusEntry[] {
  return [...output.matchAll(/(?:R\d*\0([^\0]+)|([ADMT]))\0([^\0]+)\0/g)].map(([, renamedFrom, letter, path]) => ({
    path: path!,
    kind: letter === "A" ? "added" : letter === "D" ? "deleted" : "modified",
    ...(renamedFrom && { renamedFrom }),
  }));
}

/** `--numstat`: a binary file has dashes, and a renamed one both of its names. */
export function parseLineCounts(output: string): LineCounts {
  return new Map(
    [...output.matchAll(/(\d+|-)\t(\d+|-)\t(?:\0[^\0]+\0)?([^\0]+)\0/g)].map(([, added, deleted, path]) => [
      path!,
      { additions: Number(added) || 0, deletions: Number(deleted) || 0 },
    ]),
  );
}

/** `worktree list --porcelain`, whose `-z` older gits lack. */
export function parseWorktrees(output: string): { path: string; branch: string; head: string }[] {
  return output.split("\n\n").flatMap((block) => {
    const valueOf = (key: string) => new RegExp(`^${key}(.*)$`, "m").exec(block)?.[1];
    const path = valueOf("worktree ");
    if (!path || valueOf("prunable") !== undefined) return [];
    const branch = valueOf("branch refs/heads/") ?? (valueOf("detached") === undefined ? "unknown" : "(detached)");
    return { path, branch, head: valueOf("HEAD ")?.slice(0, 7) ?? "" };
  });
}

/** What others than the agent have written, as far as its turns could copy or move it. */
import { isAbsolute } from "node:path";
import type { ObjectStore } from "./object-store";
import { EMPTY_TREE } from "./trees";
import { allStepsOf, type ChangedFiles } from "./planned-file";
import type { Replacement, StoredVersion, TurnAttribution } from "./records";

/** All that lay there before the turns, and what has come since by another hand. `files` have what goes back. */
export async function writtenByOthers(
  records: readonly TurnAttribution[],
  files: ChangedFiles,
  store: Pick<ObjectStore, "replacementsBetween">,
): Promise<Replacement[]> {
  const written: Replacement[] = [];
  /** What the agent has made until then: others may have moved or copied that, too. */
  const own = new Set<string | undefined>();
  let last = EMPTY_TREE;
  let isHeld = false;
  for (const [place, { beforeTreeSha = last, afterTreeSha, changes, meanwhile = [] }] of records.entries()) {
    const found = beforeTreeSha === last ? [] : await store.replacementsBetween(last, beforeTreeSha);
    isHeld ||= found.length > 0;
    // The turn's first calls do not always wait for the look before it, and what they found is in their steps.
    const begun = new Map<string, StoredVersion | null | undefined>(
      changes.flatMap(({ rootId, path, steps }) =>
        steps ? [[`roots/${rootId}/${path}`, steps[0]?.before] as const] : [],
      ),
    );
    const there = found.flatMap(({ path, ...one }): Replacement[] => {
      const version = begun.has(path) ? begun.get(path) : one;
      begun.delete(path);
      return version ? [{ ...one, sha: version.sha }] : [];
    });
    const removed = place === 0 ? [...begun.values()].flatMap((version) => (version ? { sha: version.sha } : [])) : [];
    written.push(...[...there, ...removed, ...meanwhile].filter(({ sha }) => !own.has(sha)));
    for (const { steps = [] } of changes) for (const { after } of steps) own.add(after?.sha);
    last = afterTreeSha ?? beforeTreeSha;
  }

  const changes = [...files.values()].map((file) => file.changes);
  for (const own of changes) written.push(...writtenBetween(own.flatMap(({ steps = [] }) => steps)));
  // Old versions of whole projects are not kept for long. Then only what was copied as a whole is known.
  const made = new Set(
    changes.flat().flatMap((change) => (change.copyOf ? [] : allStepsOf(change).map(({ after }) => after?.sha))),
  );
  for (const { copyOf } of changes.flat())
    if (copyOf && (isAbsolute(copyOf.path) || !(isHeld || made.has(copyOf.sha)))) written.push({ sha: copyOf.sha });
  return written;
}

function writtenBetween(steps: readonly { before: StoredVersion | null; after: StoredVersion | null }[]) {
  const known = new Set<string | undefined>();
  return steps.flatMap(({ before, after }, place): Replacement[] => {
    const former = steps[place - 1]?.after?.sha;
    const isNew = place > 0 && before && before.sha !== former && !known.has(before.sha);
    known.add(after?.sha);
    return isNew ? [{ sha: before.sha, ...(former && { former }) }] : [];
  });
}

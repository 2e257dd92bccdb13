/** Whose work a file holds that the person has not committed. */
import type { FileStep, StoredVersion, TurnAttribution, TurnFileChange } from "./records";

/** How the last commit has a file, and when one last changed it. Both are undefined when none has it. */
export interface CommittedFile {
  sha?: string | undefined;
  at?: number | undefined;
}

/** The sessions whose agents have changed it since it was last as committed. What a command may have done counts. */
export function writersSince(
  { sha, at = 0 }: CommittedFile,
  path: string,
  turns: readonly TurnAttribution[],
): string[] {
  const isOfAgent = ({ absolutePath, attribution, doubtfulSeq }: TurnFileChange) =>
    absolutePath === path && (attribution === "confirmed" || doubtfulSeq !== undefined);
  const steps = turns
    .filter(({ endedAt }) => endedAt >= at)
    .toSorted((one, other) => one.endedAt - other.endedAt)
    .flatMap(({ sessionId, changes }) =>
      changes.filter(isOfAgent).flatMap(({ steps: confirmed = [{}], stepsWithDoubtful = confirmed }) =>
        stepsWithDoubtful.map(({ before, after }: Partial<FileStep<StoredVersion | null>>) => ({
          sessionId,
          before: before?.sha,
          after: after?.sha,
        })),
      ),
    );
  const first = Math.max(
    0,
    steps.findLastIndex(({ before }) => sha && before === sha),
    steps.findLastIndex(({ after }) => sha && after === sha) + 1,
  );
  return [...new Set(steps.slice(first).map(({ sessionId }) => sessionId))];
}

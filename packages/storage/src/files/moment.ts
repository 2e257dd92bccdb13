import { fileStamp } from "./file-state";

/**
 * A moment lasts until the program waits for something, or replaces a file itself. Within it nobody can have told the
 * program of a change on the disk, so one look serves all who ask: a turn's start asks hundreds of times.
 */
let answers = new Map<object, Map<string, unknown>>();
let hasEndInSight = false;

/** For whoever has changed such files in another way than by replacing them. */
export function endMoment(): void {
  if (answers.size > 0) answers = new Map();
}

/** The same look, taken once in a moment for each path. */
export function onceAMoment<Answer>(look: (path: string) => Answer): (path: string) => Answer {
  return (path) => {
    let known = answers.get(look);
    if (known?.has(path)) return known.get(path) as Answer;
    const answer = look(path);
    known = answers.get(look); // the look may have replaced a file
    if (!known) answers.set(look, (known = new Map()));
    known.set(path, answer);
    if (!hasEndInSight) {
      hasEndInSight = true;
      // After all that goes on without a wait.
      queueMicrotask(() =>
        process.nextTick(() => {
          hasEndInSight = false;
          endMoment();
        }),
      );
    }
    return answer;
  };
}

/** For lists that are read over and over. */
export const stampOfMoment = onceAMoment(fileStamp);

import { fileStamp } from "./file-state";

/**
 * A moment lasts until the program waits for something, or replaces a file itself. Within it nobody can have told the
 * program of a change on the disk, so one look serves all who ask: a turn's start asks hundreds of times.
 */
let moment = 0;

/** For whoever has changed such files in another way than by replacing them. */
export function endMoment(): void {
  moment++;
}

/** The same look, taken once in a moment for each path. */
export function onceAMoment<Answer>(look: (path: string) => Answer): (path: string) => Answer {
  let answers = new Map<string, Answer>();
  let answeredIn = -1;
  return (path) => {
    if (answeredIn !== moment) {
      answers = new Map();
      answeredIn = moment;
      process.nextTick(endMoment);
    }
    const known = answers;
    if (!known.has(path)) known.set(path, look(path));
    return known.get(path) as Answer;
  };
}

/** For lists that are read over and over. */
export const stampOfMoment = onceAMoment(fileStamp);

/**
 * From a service's words the program reads whether it asks again, or compacts the conversation, and it takes many of them
 * for others. So it hears only what it shall do; what has really happened the relay keeps.
 */
import { mayPassSoon, ServiceRefusal, type ServiceFailure } from "@riziro/shared/failures";

type Told = readonly [status: number, type: string, message: string];

const TOO_LONG: Told = [400, "invalid_request_error", "prompt is too long"];
const PASSING: Told = [529, "overloaded_error", "Overloaded"];
/** A request that it takes for invalid it would send again in plainer forms, and the service line has tried these. */
const LASTING: Told = [403, "permission_error", "refused"];

function toldOf(failure: ServiceFailure): Told {
  if (failure.kind === "too-long") return TOO_LONG;
  return mayPassSoon(failure) ? PASSING : LASTING;
}

/** `number` is the relay's own for this failure. */
const bodyOf = ([, type, message]: Told, number: number) =>
  JSON.stringify({ type: "error", error: { type, message: `${message} (failure ${number})` } });
export const numberIn = (message: string): number => Number(/\(failure (\d+)\)/.exec(message)?.[1]);

/** In the place of an answer. */
export function refusalFor(failure: ServiceFailure, number: number) {
  const told = toldOf(failure);
  const headers = { "content-type": "application/json", "x-should-retry": String(told === PASSING) };
  return { status: told[0], headers, body: bodyOf(told, number) };
}

/**
 * An answer that may end in a failure. Where that passes, the connection breaks: then the program asks for the reply again,
 * and after any word about a failure it would not.
 */
export async function* withToldFailure(
  body: AsyncIterable<Uint8Array>,
  note: (failure: unknown) => number,
): AsyncGenerator<Uint8Array> {
  try {
    yield* body;
  } catch (error) {
    // Before the connection breaks: the program may tell of that sooner than it is known to have closed.
    const number = note(error);
    if (!(error instanceof ServiceRefusal) || mayPassSoon(error.failure)) throw error;
    yield Buffer.from(`event: error\ndata: ${bodyOf(toldOf(error.failure), number)}\n\n`);
  }
}

import { startWatch } from "@riziro/shared";
import type { CoreCall } from "../wire/calls";
import { CoreClientError, type CoreRequests } from "./requests";

/** Who has lost an answer asks again as soon as the Core is there. Whoever asks much later means another one. */
const LATER_MS = 10 * 60_000;

/**
 * What a Core adds to the person's data may be there although its answer was lost. Whoever asks for the very same again does so
 * under the name of the first time, by which the Core knows it.
 */
export function createDoneOnce() {
  const unheard = new Map<string, { operationId: string; since(): number }>();
  let sinceOpened = startWatch();
  return {
    opened: () => void (sinceOpened = startWatch()),
    async ask(requests: CoreRequests, call: CoreCall): Promise<unknown> {
      const key = JSON.stringify(call.body);
      const known = unheard.get(key);
      const isSame = known && Math.min(known.since(), sinceOpened()) < LATER_MS;
      const operationId = isSame ? known.operationId : crypto.randomUUID();
      unheard.delete(key);
      try {
        return await requests.ask({ ...call, body: { ...(call.body as object), operationId } });
      } catch (error) {
        if (!(error instanceof CoreClientError)) unheard.set(key, { operationId, since: startWatch() });
        throw error;
      }
    },
  };
}

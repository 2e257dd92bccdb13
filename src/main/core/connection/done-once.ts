import type { CoreCall } from "../requests";
import { CoreClientError, type CoreRequests } from "./requests";

/**
 * What a Core adds to the person's data may be there although its answer was lost. Whoever asks for the very same again does so
 * under the name of the first time, by which the Core knows it.
 */
export function createDoneOnce() {
  const unheard = new Map<string, string>();
  return async (requests: CoreRequests, call: CoreCall): Promise<unknown> => {
    const key = JSON.stringify(call.body);
    const operationId = unheard.get(key) ?? crypto.randomUUID();
    unheard.delete(key);
    try {
      return await requests.ask({ ...call, body: { ...(call.body as object), operationId } });
    } catch (error) {
      if (!(error instanceof CoreClientError)) unheard.set(key, operationId);
      throw error;
    }
  };
}

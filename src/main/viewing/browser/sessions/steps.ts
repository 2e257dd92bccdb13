/** What is done in a tab, one step after another. A person never waits for an agent. */
import { abortionOf, assertGoesOn, OperationAbortedError } from "../page/limits";

interface Steps {
  /** An agent works in the tab. */
  readonly isAgentAtWork: boolean;
  /** The step begins when the page is free for it. */
  byAgent<Result>(
    step: (signal: AbortSignal) => Promise<Result>,
    signal: AbortSignal,
    isFree: (signal: AbortSignal) => Promise<void>,
  ): Promise<Result>;
  /** Ends what agents do or want to do there. */
  byPerson<Result>(step: () => Promise<Result>): Promise<Result>;
  /** The agents hear the reason. */
  endAgents(reason?: string): void;
}

export function createSteps(): Steps {
  let last: Promise<unknown> = Promise.resolve();
  let agents = new AbortController();
  let isAgentAtWork = false;

  function inOrder<Result>(step: () => Promise<Result>): Promise<Result> {
    const result = last.then(step);
    last = result.catch(() => {});
    return result;
  }

  function endAgents(reason = "用户接管了这个页面，请重新观察。"): void {
    agents.abort(new OperationAbortedError(reason));
    agents = new AbortController();
  }

  return {
    get isAgentAtWork() {
      return isAgentAtWork;
    },
    byAgent(step, signal, isFree) {
      const either = AbortSignal.any([signal, agents.signal]);
      return inOrder(async () => {
        assertGoesOn(either);
        await isFree(either);
        isAgentAtWork = true;
        const end = Promise.withResolvers<never>();
        const stop = () => end.reject(abortionOf(either));
        either.addEventListener("abort", stop);
        try {
          // The next step does not wait for whatever this one still waits for.
          return await Promise.race([step(either), end.promise]);
        } finally {
          isAgentAtWork = false;
          either.removeEventListener("abort", stop);
        }
      });
    },
    byPerson(step) {
      endAgents();
      return inOrder(step);
    },
    endAgents,
  };
}

import { Worker } from "node:worker_threads";

export interface Thread<Question, Answer> {
  /** It answers in order. Rejects when it has failed. */
  ask(question: Question): Promise<Answer>;
  end(): void;
}

/** For work that would keep the host from everything else. `program` is the thread's own, built. */
export function startThread<Question, Answer>(program: string): Thread<Question, Answer> {
  const worker = new Worker(program, { execArgv: [] });
  worker.unref();
  const waiting: PromiseWithResolvers<Answer>[] = [];
  let ended: Error | undefined;
  const fail = (error: Error) => {
    ended ??= error;
    for (const { reject } of waiting.splice(0)) reject(ended);
  };
  worker.on("error", fail);
  worker.on("exit", () => fail(new Error("线程已结束")));
  worker.on("message", (answer: Answer) => waiting.shift()?.resolve(answer));
  return {
    ask(question) {
      if (ended) return Promise.reject(ended);
      const answer = Promise.withResolvers<Answer>();
      waiting.push(answer);
      worker.postMessage(question);
      return answer.promise;
    },
    end: () => void worker.terminate(),
  };
}

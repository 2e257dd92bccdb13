import { valueOf } from "../page/frames";
import type { PageCommands } from "../page/live-page";

/**
 * Models also write scripts that only a function may hold, or that name something anew. A page refuses such a script
 * before any of it has run, so it can be run in another form.
 */
const otherForms: readonly [refusal: RegExp, form: (script: string) => string][] = [
  [/has already been declared/, (script) => `{\n${script}\n}`],
  [/Illegal return|await is only valid/, (script) => `(async () => {\n${script}\n})()`],
];

export async function evaluateScript(script: string, { send }: PageCommands): Promise<unknown> {
  const evaluate = (expression: string) =>
    send("Runtime.evaluate", { expression, awaitPromise: true, returnByValue: true, userGesture: true });
  let answer = await evaluate(script);
  const refusal = answer.exceptionDetails?.exception;
  const other =
    refusal?.className === "SyntaxError" && otherForms.find(([sign]) => sign.test(refusal.description ?? ""));
  if (other) answer = await evaluate(other[1](script));
  const { type, description } = answer.result;
  const value = valueOf(answer);
  return value === undefined ? { type, description } : value;
}

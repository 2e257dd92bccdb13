import { useState } from "react";
import { useOnLeaving } from "../lib/use-on-leaving";

/** `value` is undefined when nothing changes. */
export type ReadText<Value> = { value: Value | undefined } | { problem: string };

interface TypedValue<Value> {
  /** As the field shows the stored value. */
  shown: string;
  read(text: string): ReadText<Value>;
  take(value: Value): void;
}

/** For a line that saves itself as something else than text. What cannot be read stays there, and says what is wrong. */
export function useTypedValue<Value>({ shown, read, take }: TypedValue<Value>) {
  const [typed, setTyped] = useState<string>();
  const [error, setError] = useState<string>();

  function commit(): void {
    if (typed === undefined) return;
    const result = read(typed);
    if ("problem" in result) return setError(result.problem);
    setTyped(undefined);
    if (result.value !== undefined) take(result.value);
  }
  useOnLeaving(commit);

  return {
    value: typed ?? shown,
    ...(error !== undefined && { error }),
    onChange(text: string): void {
      setTyped(text);
      setError(undefined);
    },
    onSave: commit,
  };
}

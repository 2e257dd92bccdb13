import { useRef, useState } from "react";
import { failureText } from "./failure-text";
import { useOnLeaving } from "./use-on-leaving";

export interface SavedOnLeaving {
  text: string;
  failure: string | undefined;
  isSaving: boolean;
  type(text: string): void;
  /** Answers whether nothing is left to save. Who calls during a save gets that one. */
  commit(): Promise<boolean>;
}

/** A field whose text is also saved when its view or the window goes. What could not be saved stays in it. */
export function useSavedOnLeaving(stored: string, save: (text: string) => Promise<void>): SavedOnLeaving {
  /** Null while nothing has been typed since the last save. */
  const [typed, setTyped] = useState<string | null>(null);
  const [failure, setFailure] = useState<string>();
  const [isSaving, setIsSaving] = useState(false);
  const unsaved = useRef<string>(null);
  const running = useRef<Promise<boolean>>(null);

  function hold(text: string | null): void {
    unsaved.current = text;
    setTyped(text);
    setFailure(undefined);
  }

  async function run(text: string): Promise<boolean> {
    setIsSaving(true);
    try {
      if (text.trim() !== stored) await save(text.trim());
      hold(null);
      return true;
    } catch (error) {
      setFailure(failureText(error));
      return false;
    } finally {
      setIsSaving(false);
    }
  }

  function commit(): Promise<boolean> {
    if (unsaved.current === null) return Promise.resolve(true);
    return (running.current ??= run(unsaved.current).finally(() => (running.current = null)));
  }

  useOnLeaving(() => void commit());

  return { text: typed ?? stored, failure, isSaving, type: hold, commit };
}

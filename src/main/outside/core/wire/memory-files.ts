/** Texts that agents write too. A Core writes what it gets, so this desktop looks first whether it still is what was changed. */
import type { TextFileContent } from "@riziro/shared/messages";
import { assertUnchanged } from "@riziro/storage/files";
import { callFor } from "./calls";
import type { Ask } from "./form";

/** `place` is how many of the arguments name the file. Then come its new text, and what that is based on. */
export const savingOver =
  (read: string, write: string, place: number) =>
  async (ask: Ask, ...args: readonly unknown[]): Promise<unknown> => {
    const [content, basedOn] = args.slice(place) as [string, string?];
    const named = args.slice(0, place);
    if (basedOn !== undefined) {
      const file = (await ask(callFor("domain", [read, named]))) as TextFileContent | null;
      assertUnchanged(file?.content, basedOn);
    }
    return ask(callFor("domain", [write, [...named, content]]));
  };

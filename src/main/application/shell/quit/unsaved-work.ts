import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import { nameSome } from "@riziro/shared";
import { createSingleFlight } from "@riziro/storage/work";
import type { QuitHold } from "./quit-passes";

interface UnsavedWorkPorts {
  desktop: Pick<DesktopRuntime, "dialogs" | "whyUnavailable">;
  /** Names what the disk refuses. */
  list(): readonly string[];
  /** Tries once more. */
  save(): Promise<unknown>;
}

interface UnsavedWork extends QuitHold {
  /** The same question for the last window, without which nobody could be asked any more. */
  mayClose(window: DesktopWindow): Promise<boolean>;
}

/** Who has given it up and stays all the same, because of something else, is asked again later. */
const GIVEN_UP_MS = 30_000;

/** What the disk has refused lives in memory alone. The end of the program waits until it is saved or given up. */
export function createUnsavedWork({ desktop, list, save }: UnsavedWorkPorts): UnsavedWork {
  const flights = createSingleFlight<boolean>();
  let givenUpAt = -Infinity;

  const holds = () => list().length > 0 && performance.now() - givenUpAt > GIVEN_UP_MS;

  async function ask(hasBegun: boolean, window?: DesktopWindow): Promise<boolean> {
    for (;;) {
      await save();
      if (!holds()) return true;
      const names = list();
      const isAnswerable = !desktop.whyUnavailable("file-dialogs");
      const answer = isAnswerable
        ? await desktop.dialogs.showMessage({
            ...(window && { window }),
            kind: "warning",
            title: "有消息还没能保存",
            text: [
              `${nameSome(names, "个会话")}的新消息还没能写入磁盘，现在退出就会丢失。`,
              "请接好磁盘或腾出空间，Riziro 会自动补存。",
            ].join("\n\n"),
            buttons: [hasBegun ? "重试" : "不退出", "放弃这些消息并退出"],
            // Only its button gives them up. But an end that has begun must come to one where no box can be shown.
            cancelButton: 0,
            unshownButton: hasBegun ? 1 : 0,
          })
        : 1;
      if (answer === 1) {
        console.warn("[退出] 放弃了没能保存的消息:", names.join("、"));
        givenUpAt = performance.now();
        return true;
      }
      if (!hasBegun) return false;
    }
  }

  return {
    holds,
    ask: ({ hasBegun }) => flights.run("", () => ask(hasBegun)),
    mayClose: async (window) => !holds() || flights.run("", () => ask(false, window)),
  };
}

import type { DesktopRuntime } from "@riziro/desktop";
import { DocumentRefusal, errorCode, isAway } from "@riziro/storage/files";
import { createKeyedQueue, createSingleFlight } from "@riziro/storage/work";
import { messageOf } from "@riziro/shared";

/** A list that names a person's work, and can be made again from that work's own files. */
export interface RecoverableList {
  /** As a person calls it: "对话". */
  name: string;
  path: string;
  /** Throws while the list cannot be read. */
  read(): unknown;
  /** Keeps the damaged files under other names. */
  rebuild(): Promise<unknown>;
  /** Every window must load the list again. */
  changed(): void;
}

interface ListRecoveryPorts {
  desktop: Pick<DesktopRuntime, "dialogs" | "whyUnavailable">;
}

/** Resolves when the list can be read, or the person wants to leave it as it is. */
type ListRecovery = (list: RecoverableList) => Promise<void>;

/**
 * A store never writes over a list that it cannot read. That keeps the data and would lock the person out for good, so
 * they are offered to have it rebuilt. Where the system has no way to ask, it is rebuilt: nothing gets lost by that.
 */
export function createListRecovery({ desktop }: ListRecoveryPorts): ListRecovery {
  const { dialogs } = desktop;
  const flights = createSingleFlight<void>();
  const questions = createKeyedQueue();

  async function recover({ name, path, read, rebuild, changed }: RecoverableList): Promise<void> {
    const damage = isAway(path) ? undefined : damageOf(read);
    if (!damage) return;
    console.error(`[数据恢复] 无法读取${name}列表:`, damage);
    if (!(await mayRebuild(name, damage))) return;
    try {
      await rebuild();
    } catch (error) {
      console.error(`[数据恢复] 重建${name}列表失败:`, error);
      const text = messageOf(error);
      void dialogs.showMessage({ kind: "error", title: `无法重建${name}列表`, text }).catch(() => {});
      return;
    }
    console.info(`[数据恢复] 已重建${name}列表，损坏的文件已另行保留`);
    changed();
  }

  async function mayRebuild(name: string, damage: Error): Promise<boolean> {
    try {
      // What shows file dialogs also shows messages.
      const whyUnavailable = desktop.whyUnavailable("file-dialogs");
      if (whyUnavailable) throw new Error(whyUnavailable);
      const answer = await dialogs.showMessage({
        kind: "warning",
        title: `无法读取${name}列表`,
        text: [
          damage.message,
          "",
          `${name}内容都还在各自的文件中，可以据此重建列表。损坏的列表文件会换个名字保留下来，不会删除。`,
        ].join("\n"),
        buttons: ["重建列表", "暂不处理"],
      });
      return answer === 0;
    } catch (error) {
      console.warn(`[数据恢复] 无法询问用户，直接重建${name}列表:`, error);
      return true;
    }
  }

  return (list) => flights.run(list.name, () => questions.run("one box at a time", () => recover(list)));
}

/** Undefined when the list can be read, and also when it is whole but cannot be used now: then no rebuild helps. */
function damageOf(read: () => unknown): Error | undefined {
  try {
    read();
    return undefined;
  } catch (error) {
    const isWhole = error instanceof DocumentRefusal || errorCode(error) !== undefined;
    return isWhole || !(error instanceof Error) ? undefined : error;
  }
}

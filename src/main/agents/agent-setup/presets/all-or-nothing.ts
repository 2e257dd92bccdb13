import { PresetResolutionError } from "@riziro/shared/presets";

/** Takes what undoes the step that was just done. */
export type Undo = (step: () => unknown) => void;

/** When a step fails, those before it are undone, the latest first. */
export async function allOrNothing<Result>(work: (undo: Undo) => Promise<Result>): Promise<Result> {
  const done: (() => unknown)[] = [];
  try {
    return await work((step) => done.unshift(step));
  } catch (error) {
    const rollbackFailures: string[] = [];
    for (const undo of done) {
      try {
        await undo();
      } catch (failure) {
        rollbackFailures.push((failure as Error).message);
      }
    }
    if (rollbackFailures.length === 0) throw error;
    throw new PresetResolutionError("PRESET_WRITE_FAILED", "预设作用域改绑失败，且部分回滚未完成", {
      cause: (error as Error).message,
      rollbackFailures,
    });
  }
}

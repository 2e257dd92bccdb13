import { PresetResolutionError } from "@riziro/shared/presets";

/** Takes what undoes the step that was just done. */
export type Undo = (step: () => unknown) => void;

/** When a step fails, those before it are undone, the latest first. `failure` names the whole for who hears that one was not. */
export async function allOrNothing<Result>(failure: string, work: (undo: Undo) => Promise<Result>): Promise<Result> {
  const done: (() => unknown)[] = [];
  try {
    return await work((step) => done.unshift(step));
  } catch (error) {
    const rollbackFailures: string[] = [];
    for (const undo of done) {
      try {
        await undo();
      } catch (refusal) {
        rollbackFailures.push((refusal as Error).message);
      }
    }
    if (rollbackFailures.length === 0) throw error;
    throw new PresetResolutionError("PRESET_WRITE_FAILED", `${failure}，且部分回滚未完成`, {
      cause: (error as Error).message,
      rollbackFailures,
    });
  }
}

/*
 * Starts and cancels the editor's test and shows its outcome, all of which is read from the state
 * in stateAtom, so nothing is kept here.
 */
import { useAtomValue } from "jotai";
import { Button } from "../../ui/button";
import { Notice } from "../../ui/notice";
import type { ChannelEditor } from "./channel-editor";
import { canAskProvider } from "./editor-state";
import { isSubscription } from "./form-values";

/** Says whether the provider answers, with the values on the screen. */
export function ConnectionCheck({ editor }: { editor: ChannelEditor }) {
  const state = useAtomValue(editor.stateAtom);
  const { isRunning, result } = state.test;
  // A subscription gets no test at all.
  if (isSubscription(state.values)) return null;
  // Success is looked at first, then cancellation, so a test that the person stopped reads as
  // information and not as a failure.
  const tone = result?.success ? "success" : result?.cancelled ? "info" : "danger";
  return (
    <div className="flex flex-col gap-3 p-4">
      <div className="flex gap-2">
        <Button isBusy={isRunning} disabled={!canAskProvider(state)} onClick={() => void editor.test()}>
          测试连接
        </Button>
        {isRunning && (
          <Button kind="quiet" onClick={editor.cancelTest}>
            取消
          </Button>
        )}
      </div>
      {result && <Notice tone={tone}>{result.message}</Notice>}
    </div>
  );
}

/*
 * Lets the user test the connection with the values in the form and shows the answer beside the
 * button. A click starts `editor.test()`, and progress and result come back through the editor's
 * state atom, so nothing is kept here.
 */
import { useAtomValue } from "jotai";
import { PlugZap } from "lucide-react";
import { Button } from "../../../ui/button";
import { TestResult } from "../../../ui/test-result";
import { isSubscription } from "../form/form-values";
import type { ChannelEditor } from "./channel-editor";
import { canAskProvider } from "./editor-state";

/** Says whether the provider answers, with the values on the screen. */
export function ConnectionCheck({ editor }: { editor: ChannelEditor }) {
  const state = useAtomValue(editor.stateAtom);
  const { isRunning, result } = state.test;
  if (isSubscription(state.values)) return null;
  const canAsk = canAskProvider(state);
  // Seen only while there is no result. A form that could be tested right now gets an empty text.
  const note = isRunning ? "正在测试…" : canAsk ? "" : "填好上面的内容后即可测试";
  return (
    <div className="flex items-start gap-3 p-4">
      <Button icon={<PlugZap />} isBusy={isRunning} disabled={!canAsk} onClick={() => void editor.test()}>
        测试连接
      </Button>
      <div role="status" className="min-w-0 flex-1 py-1.5">
        {result ? <TestResult {...result} /> : <p className="text-control text-muted-foreground">{note}</p>}
      </div>
      {isRunning && (
        <Button kind="quiet" onClick={editor.cancelTest}>
          取消
        </Button>
      )}
    </div>
  );
}

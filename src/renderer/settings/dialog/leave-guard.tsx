import { useAtomValue, useStore } from "jotai";
import { useState } from "react";
import { useAction } from "../../lib/use-action";
import { Button } from "../../ui/button";
import { Confirmation } from "../../ui/confirmation";
import { channelFormControllerAtom, channelFormDirtyAtom } from "../channel-form";

type Leaving = () => void;

/** Lets the user leave what they look at, but not past a channel with changes that would be lost. */
export function useLeaveGuard() {
  const store = useStore();
  const [held, setHeld] = useState<Leaving | null>(null);

  function leave(leaving: Leaving) {
    const controller = store.get(channelFormControllerAtom);
    if (!store.get(channelFormDirtyAtom) || !controller) return leaving();
    // Before the question takes the focus: a text that is left would be saved.
    controller.hold(true);
    setHeld(() => leaving);
  }
  function end() {
    store.get(channelFormControllerAtom)?.hold(false);
    setHeld(null);
  }
  return { leave, guard: <LeaveGuard held={held} onEnd={end} /> };
}

function LeaveGuard({ held, onEnd }: { held: Leaving | null; onEnd(): void }) {
  const controller = useAtomValue(channelFormControllerAtom);

  function go() {
    held?.();
    onEnd();
  }
  // A channel that could not be saved says why itself; its user stays here and may try again.
  const save = useAction("更改没能保存", async () => {
    if (await controller?.flush()) go();
  });
  const isBusy = save.isBusy || controller?.busy === true;
  return (
    <Confirmation
      isOpen={held !== null}
      title="放弃未保存的更改？"
      description="当前渠道有未保存的更改。可以留在此页重试保存，或明确放弃尚未发送的更改；已保存的内容不会撤销。"
      cancelLabel="留在当前页"
      alternative={
        <Button
          disabled={isBusy}
          onClick={() => {
            controller?.discard();
            go();
          }}
        >
          放弃并离开
        </Button>
      }
      confirmLabel={save.isBusy ? "处理中…" : "保存并离开"}
      isBusy={isBusy}
      onConfirm={save.run}
      onCancel={onEnd}
    />
  );
}

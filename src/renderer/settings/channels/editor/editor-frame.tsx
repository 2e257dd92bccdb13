import { useAtomValue, useSetAtom } from "jotai";
import { ArrowLeft, PlugZap } from "lucide-react";
import { useEffect, useRef, type ReactNode } from "react";
import { PlanQuota } from "../../../controls/channels/plan-quota-view";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { SavedAsTyped } from "../../../ui/saving-keys";
import { SettingGroup } from "../../../ui/setting-group";
import { TestResult } from "../../../ui/test-result";
import { channelFormControllerAtom, channelFormDirtyAtom } from "../../channel-form";
import { isSubscription } from "../form/form-values";
import { AccessFields } from "./access-fields";
import { AgentFields } from "./agent-fields";
import type { ChannelEditor, LeavableEditor } from "./channel-editor";
import { canAskProvider, isAtRisk } from "./editor-state";
import { ModelList } from "./model-list";
import { SubscriptionLogin, type LoginActions } from "./subscription-login";

interface EditorFrameProps {
  editor: LeavableEditor;
  title: string;
  /** Stands beside the title. */
  status?: ReactNode;
  onBack(): void;
  /** Enter in a field. */
  onEnter(): void;
  login: LoginActions;
  /** What leads on from here. */
  footer?: ReactNode;
}

/** What the editors of new and of saved channels have in common. Its head and foot reach to the edges of the dialog. */
export function EditorFrame({ editor, title, status, onBack, onEnter, login, footer }: EditorFrameProps) {
  useFormReport(editor);
  const { saved } = useAtomValue(editor.stateAtom);
  const heading = useRef<HTMLHeadingElement>(null);
  // Whoever came here with the keyboard goes on from the top.
  useEffect(() => heading.current?.focus(), []);
  return (
    <div className="flex min-h-full flex-col gap-5">
      <header className="sticky -top-1 z-10 -mx-6 -mt-1 -mb-2 flex items-center gap-2 solid-background pr-6 pl-5 pt-1 pb-2">
        <IconButton label="返回渠道列表" icon={<ArrowLeft />} onClick={onBack} />
        <h3 ref={heading} tabIndex={-1} className="min-w-0 text-body font-semibold outline-none">
          <span className="one-line">{title}</span>
        </h3>
        {status}
      </header>
      <SavedAsTyped value={saved !== null}>
        <SettingGroup>
          <AccessFields editor={editor} onEnter={onEnter} />
          <ConnectionCheck editor={editor} />
          <SubscriptionLogin editor={editor} actions={login} />
          <PlanQuota channelId={saved?.channel.id} className="p-4" />
        </SettingGroup>
        <ModelList editor={editor} />
        <AgentFields editor={editor} onEnter={onEnter} />
      </SavedAsTyped>
      {footer && (
        <footer className="sticky -bottom-6 z-10 -mx-6 mt-auto -mb-6 flex justify-end gap-2 border-t border-border bg-background px-6 py-3">
          {footer}
        </footer>
      )}
    </div>
  );
}

/** Tells the settings dialog what would be lost, and what it can do about that. */
function useFormReport({ stateAtom, hold, flush, discard }: LeavableEditor): void {
  const state = useAtomValue(stateAtom);
  const isDirty = isAtRisk(state);
  // A login may wait for long, and leaving gives it up.
  const busy = state.save.isRunning && !state.signIn.isRunning;
  const setDirty = useSetAtom(channelFormDirtyAtom);
  const setController = useSetAtom(channelFormControllerAtom);

  useEffect(() => {
    setDirty(isDirty);
    return () => setDirty(false);
  }, [isDirty, setDirty]);
  useEffect(() => {
    setController({ busy, hold, flush, discard });
    return () => setController(null);
  }, [busy, hold, flush, discard, setController]);
}

/** Says whether the provider answers, with the values on the screen. */
function ConnectionCheck({ editor }: { editor: ChannelEditor }) {
  const state = useAtomValue(editor.stateAtom);
  const { isRunning, result } = state.test;
  if (isSubscription(state.values)) return null;
  const canAsk = canAskProvider(state);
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

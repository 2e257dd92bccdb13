/*
 * Tests the connection to a service and shows the outcome beside a button. `useConnectionTest`
 * holds the result and the busy state for whatever question it is given, and `useServiceTest`
 * gives it the question for a chat tool. The caller spreads `marksOf` into its fields, passes the
 * same fields to `run`, and calls `forget` when a setting changes.
 */
import { useStore } from "jotai";
import { PlugZap } from "lucide-react";
import { useState } from "react";
import { toolScopeOf } from "../../state/chat-tools";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { useAction } from "../../lib/use-action";
import { Button } from "../../ui/button";
import { TestResult } from "../../ui/test-result";
import type { SavedOnLeaving } from "../../lib/use-saved-on-leaving";

/** Whether the service behind a tool can be reached with what is stored. */
export function useServiceTest(toolId: string) {
  // The scope is read when the test is asked, not when the hook renders.
  const store = useStore();
  return useConnectionTest(() => desktopAPI.testChatTool(toolId, toolScopeOf(store)));
}

export function useConnectionTest(ask: () => Promise<{ success: boolean; message: string }>) {
  const [result, setResult] = useState<{ success: boolean; message: string } | null>(null);
  const { run, isBusy } = useAction("连接没能测试", async (...fields: SavedOnLeaving[]) => {
    setResult(null);
    // The test uses what is stored, so typed text must be saved first. One field that fails to
    // save ends the run without a result.
    if ((await Promise.all(fields.map((field) => field.commit()))).includes(false)) return;
    // A rejected call is shown as a failed test.
    const failed = (error: unknown) => ({ success: false, message: failureText(error) });
    setResult(await ask().catch(failed));
  });
  return {
    result,
    run,
    isBusy,
    /** For what was changed since. */
    forget: () => setResult(null),
    /** What a field needs that saves itself. */
    marksOf: (field: SavedOnLeaving) => ({
      value: field.text,
      error: field.failure,
      disabled: isBusy,
      readOnly: field.isSaving,
      onChange: field.type,
      onSave: () => void field.commit(),
    }),
  };
}

interface ServiceTestProps {
  label: string;
  test: Pick<ReturnType<typeof useServiceTest>, "result" | "isBusy">;
  disabled: boolean;
  onTest(): void;
}

/**
 * A running test keeps the button busy rather than disabled, even if `disabled` becomes true
 * meanwhile.
 */
export function ServiceTest({ label, test, disabled, onTest }: ServiceTestProps) {
  return (
    <div className="flex items-start gap-3 p-4">
      <Button icon={<PlugZap />} isBusy={test.isBusy} disabled={disabled && !test.isBusy} onClick={onTest}>
        {test.isBusy ? "测试中..." : label}
      </Button>
      <div role="status" className="min-w-0 flex-1 py-1.5">
        {test.result && <TestResult {...test.result} />}
      </div>
    </div>
  );
}

import { atom, useAtomValue, useStore } from "jotai";
import { useState, type ComponentProps } from "react";
import type { PluginOperationResult } from "@riziro/shared/messages";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { Confirmation } from "../../ui/confirmation";

const isChangingAtom = atom(false);

/** One change at a time for all plugins: meanwhile the controls of all of them rest. */
export const useIsChanging = (): boolean => useAtomValue(isChangingAtom);

export function usePluginChange<Arguments extends unknown[]>(
  failure: string,
  change: (...args: Arguments) => Promise<void>,
): ReturnType<typeof useAction<Arguments>> {
  const store = useStore();
  return useAction(failure, async (...args: Arguments) => {
    if (store.get(isChangingAtom)) return;
    store.set(isChangingAtom, true);
    try {
      await change(...args);
    } finally {
      store.set(isChangingAtom, false);
    }
  });
}

/** Shows what the host has done, or throws why it has not. */
export function report(result: PluginOperationResult): void {
  if (!result.ok) throw new Error(result.message);
  toast.success(result.message);
}

interface ConfirmedChangeProps extends Pick<
  ComponentProps<typeof Confirmation>,
  "isOpen" | "title" | "description" | "confirmLabel" | "tone"
> {
  change(): Promise<void>;
  onClose(): void;
}

/** Asks before a change, and stays with the reason when that fails. */
export function ConfirmedChange({ change, onClose, ...confirmation }: ConfirmedChangeProps) {
  const [failure, setFailure] = useState<string | null>(null);
  function close(): void {
    setFailure(null);
    onClose();
  }
  const { run, isBusy } = usePluginChange("插件操作失败", async () => {
    setFailure(null);
    try {
      await change();
      close();
    } catch (error) {
      setFailure(failureText(error));
      throw error;
    }
  });
  return <Confirmation {...confirmation} failure={failure} isBusy={isBusy} onConfirm={() => run()} onCancel={close} />;
}

interface ConfirmedRemovalProps extends Pick<ConfirmedChangeProps, "isOpen" | "onClose"> {
  id: string;
  name: string;
}

export const ConfirmedRemoval = ({ id, name, ...dialog }: ConfirmedRemovalProps) => (
  <ConfirmedChange
    {...dialog}
    title={`卸载「${name}」？`}
    description="它的页面和工具会消失，授权也会撤回。插件保存的数据会留下，重新安装后还能使用。"
    confirmLabel="卸载插件"
    tone="danger"
    change={async () => report(await desktopAPI.removePlugin(id))}
  />
);

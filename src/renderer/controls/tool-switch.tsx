import { useStore } from "jotai";
import { Switch } from "../ui/switch";
import { useAction } from "../lib/use-action";
import { switchChatTool } from "../state/chat-tools";

interface ToolSwitchProps {
  toolId: string;
  label: string;
  checked: boolean;
  disabled?: boolean;
  /** What the user is told when the host refuses. */
  failure: string;
}

/** The switch moves when the host has stored the change. */
export function ToolSwitch({ toolId, label, failure, ...state }: ToolSwitchProps) {
  const store = useStore();
  const change = useAction(failure, (enabled: boolean) => switchChatTool(store, toolId, enabled));
  return <Switch {...state} aria-label={label} isBusy={change.isBusy} onChange={change.run} />;
}

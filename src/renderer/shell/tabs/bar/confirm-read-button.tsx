/*
 * Offers to mark a finished session as read, by hand, when the setting asks for that.
 */
import { useAtomValue, useStore } from "jotai";
import { CircleCheck } from "lucide-react";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { agentStateOf, setUnread } from "../../../state/agents";
import { useAppSetting } from "../../../state/settings/app-settings";
import { IconButton } from "../../../ui/icon-button";

/** For who has chosen that looking at a session does not read it. */
export function ConfirmReadButton({ sessionId }: { sessionId: string }) {
  const store = useStore();
  const isManual = useAppSetting("manualReadConfirmEnabled");
  const status = useAtomValue(agentStateOf(sessionId).status);
  // The success message waits for setUnread; if that throws, it is not shown.
  const confirm = useAction("确认已读失败", async () => {
    await setUnread(store, sessionId, false);
    toast.success("已确认已读");
  });
  // Only a completed or failed session has a result to confirm; in other states the button is
  // absent.
  if (!isManual || (status !== "completed" && status !== "failed")) return null;
  return <IconButton label="确认已读" icon={<CircleCheck />} isBusy={confirm.isBusy} onClick={() => confirm.run()} />;
}

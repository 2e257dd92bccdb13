/*
 * Shows the name, the version and one next step while no tab is open. The step follows from the
 * channels: without a list there is at most a failure message, with at least one channel a button
 * for a new session, and with an empty list the way to add a channel. Logging in is offered beside
 * that last one, and only while accounts are available and nobody is logged in.
 */
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { Plus } from "lucide-react";
import { accountAtom } from "../../state/account/account";
import { channelsAtom, channelsFailureAtom } from "../../state/channels/channel-list";
import { version } from "../../lib/version";
import { addChannelAtom, openSettingsAtom } from "../../state/settings/settings-dialog";
import { Button } from "../../ui/button";
import { appModeAtom } from "../../state";
import { sessionKinds } from "../session-kinds";
import { newSession } from "../sidebar/new-session";

/** What a window shows while none of its tabs is open. */
export function NothingOpen() {
  return (
    <div className="relative flex h-full flex-col items-center justify-center gap-4 px-6 pb-10 text-center">
      <h1 className="font-word text-word italic">Riziro</h1>
      <FirstStep />
      <p className="absolute right-6 bottom-4 text-control text-muted-foreground tabular-nums">版本 {version}</p>
    </div>
  );
}

/** What a new user has to do before anything else works, or what comes next. */
function FirstStep() {
  const channels = useAtomValue(channelsAtom);
  const failure = useAtomValue(channelsFailureAtom);
  const addChannel = useSetAtom(addChannelAtom);
  const openSettings = useSetAtom(openSettingsAtom);
  const { isAvailable, isLoggedIn } = useAtomValue(accountAtom);
  const store = useStore();
  const mode = useAtomValue(appModeAtom);

  // A missing list is not an empty one. Returning here keeps the window from saying that there are
  // no channels before that is known; without a failure nothing appears.
  if (!channels) return failure && <p className="text-reading text-muted-foreground">{failure}</p>;
  // The noun on the button comes from the current mode, so the label changes along with it.
  if (channels.length > 0) {
    return (
      <Button kind="primary" icon={<Plus />} onClick={() => void newSession(store)}>
        新建{sessionKinds[mode].noun}
      </Button>
    );
  }
  return (
    <>
      <p className="text-reading text-muted-foreground">还没有模型渠道。选择一个供应商，粘贴 API Key，就可以开始。</p>
      <div className="flex gap-2">
        <Button kind="primary" icon={<Plus />} onClick={() => addChannel()}>
          添加渠道
        </Button>
        {isAvailable && !isLoggedIn && <Button onClick={() => openSettings("account")}>登录团队账号</Button>}
      </div>
    </>
  );
}

import { useAtomValue, useSetAtom } from "jotai";
import { Plus, Settings as SettingsIcon } from "lucide-react";
import { channelsAtom, channelsFailureAtom } from "../../lib/channels/channel-list";
import { version } from "../../lib/version";
import { Settings } from "../../settings/shell/settings";
import { addChannelAtom, openSettingsAtom } from "../../settings/shell/settings-state";
import { Button } from "../../ui/button";

export function MainLayout() {
  const openSettings = useSetAtom(openSettingsAtom);
  return (
    <>
      <main className="grid h-full place-items-center">
        {/* The word stands where the boot sheet showed it, so that nothing jumps when the sheet leaves. */}
        <div className="relative text-center">
          <h1 className="font-word text-word italic">Riziro</h1>
          <div className="absolute top-full left-1/2 mt-4 w-max max-w-[calc(100vw-48px)] -translate-x-1/2">
            <FirstStep />
          </div>
        </div>
        <footer className="fixed inset-x-0 bottom-0 flex items-center justify-between px-4 py-3 text-control text-muted-foreground">
          <Button kind="quiet" icon={<SettingsIcon />} aria-label="打开设置" onClick={() => openSettings()}>
            设置
          </Button>
          <span className="px-2 tabular-nums">版本 {version}</span>
        </footer>
      </main>
      <Settings />
    </>
  );
}

/** What a new user has to do before anything else works. */
function FirstStep() {
  const channels = useAtomValue(channelsAtom);
  const failure = useAtomValue(channelsFailureAtom);
  const addChannel = useSetAtom(addChannelAtom);

  if (!channels) return failure && <p className="text-reading text-muted-foreground">{failure}</p>;
  if (channels.length > 0) {
    return <p className="text-reading text-muted-foreground">这里将是你与智能体一起工作的地方。</p>;
  }
  return (
    <div className="flex flex-col items-center gap-4">
      <p className="text-reading text-muted-foreground">还没有模型渠道。选择一个供应商，粘贴 API Key，就可以开始。</p>
      <Button kind="primary" icon={<Plus />} onClick={() => addChannel()}>
        添加渠道
      </Button>
    </div>
  );
}

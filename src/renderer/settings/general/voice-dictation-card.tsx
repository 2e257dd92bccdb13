import { isDictationReady, terminalKeys, usualTerminalKeys } from "@riziro/shared/global-shortcuts";
import type { VoiceDictationSettings, VoiceDictationUpdate } from "@riziro/shared/settings";
import { useAtom, useAtomValue } from "jotai";
import { useEffect } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { keyText } from "../../lib/key-text";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { useChoice } from "../../lib/use-choice";
import { useHostData } from "../../lib/use-host-data";
import { useSavedOnLeaving } from "../../lib/use-saved-on-leaving";
import { shortcutOf } from "../../state/keys";
import { appSettingsAtom } from "../../state/settings/app-settings";
import { speechAccessWantedAtom } from "../../state/settings/settings-dialog";
import { Button } from "../../ui/button";
import { Disclosure } from "../../ui/disclosure";
import { Notice } from "../../ui/notice";
import { SecretInput } from "../../ui/secret-input";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { SettingGroup } from "../../ui/setting-group";
import { StatusNotice } from "../../ui/status-notice";
import { Switch } from "../../ui/switch";
import { TextField } from "../../ui/text-field";
import { tellKey } from "../shortcuts/global-shortcut-switch";
import { ServiceTest, useConnectionTest } from "../tools/service-access";

type OutputMode = NonNullable<VoiceDictationSettings["outputMode"]>;

const outputs: readonly { value: OutputMode; label: string }[] = [
  { value: "auto", label: "光标处" },
  { value: "riziro-input", label: "Riziro 输入框" },
  { value: "clipboard", label: "剪贴板" },
];

export function VoiceDictationCard() {
  const { value: stored, failure, reload, show } = useHostData("语音输入设置", desktopAPI.getVoiceDictationSettings);

  const settings = useAtomValue(appSettingsAtom);
  async function save(changes: VoiceDictationUpdate): Promise<void> {
    const updated = await desktopAPI.updateVoiceDictationSettings(changes);
    show(updated);
    const wasReady = stored && isDictationReady({ voiceDictation: stored });
    if (!wasReady && isDictationReady({ voiceDictation: updated })) await tellKey("voice-dictation", "语音输入", true);
  }
  const turn = useAction("语音输入开关保存失败，请重试", (enabled: boolean) => save({ enabled }));
  const { text: keys } = shortcutOf("voice-dictation");
  const begin = keys ? `：按 ${keys}` : "：点输入框旁的麦克风";
  const hasOwnTerminalKeys = settings.shortcutAccelerators?.["toggle-terminal"] !== undefined;
  const keysOfTerminal = usualTerminalKeys(settings);
  const gaveWay = keysOfTerminal !== terminalKeys && !hasOwnTerminalKeys;
  const terminal = gaveWay ? `终端改按 ${keyText(keysOfTerminal)}。` : "";

  return (
    <SettingGroup
      title="语音输入"
      description={`说话代替打字${begin}，说完再按一次，文字就出现在光标处。${terminal}语音由豆包语音识别服务转成文字`}
      actions={
        stored && (
          <Switch
            aria-label="启用语音输入"
            checked={stored.enabled === true}
            isBusy={turn.isBusy}
            onChange={turn.run}
          />
        )
      }
    >
      {failure !== null && <StatusNotice message={failure} onRetry={reload} />}
      {failure === null && !stored && <StatusNotice isLoading message="加载中..." />}
      {failure === null && stored && <SpeechService stored={stored} onSave={save} />}
    </SettingGroup>
  );
}

interface SpeechServiceProps {
  stored: VoiceDictationSettings;
  onSave(changes: VoiceDictationUpdate): Promise<void>;
}

function SpeechService({ stored, onSave }: SpeechServiceProps) {
  const test = useConnectionTest(() => desktopAPI.testVoiceDictationConnection());
  const [isWanted, setIsWanted] = useAtom(speechAccessWantedAtom);
  useEffect(() => setIsWanted(false), [setIsWanted]);
  async function save(changes: VoiceDictationUpdate): Promise<void> {
    test.forget();
    await onSave(changes);
    toast.success("语音输入设置已保存", { id: "voice-dictation" });
  }
  const appId = useSavedOnLeaving(stored.appId ?? "", (typed) => save({ appId: typed }));
  // An empty field says nothing about the token; only the button removes it.
  const token = useSavedOnLeaving("", (accessToken) => save({ accessToken }));
  const resourceId = useSavedOnLeaving(stored.resourceId ?? "", (typed) => save({ resourceId: typed }));
  const language = useSavedOnLeaving(stored.language ?? "", (typed) => save({ language: typed }));
  const hotWords = useSavedOnLeaving(stored.hotWords ?? "", (typed) => save({ hotWords: typed }));
  const clear = useAction("Access Token 没能清除", () => save({ accessToken: null }));
  const output = useChoice("输出位置没能更改", (outputMode: OutputMode) => save({ outputMode }));

  return (
    <>
      <div className="flex flex-col gap-3 p-4">
        {stored.enabled && !isDictationReady({ voiceDictation: stored }) && (
          <Notice tone="warning">还不能用：请先填写 APP ID、Access Token 和 Resource ID</Notice>
        )}
        <TextField
          {...test.marksOf(appId)}
          autoFocus={isWanted}
          label="APP ID"
          description="在火山引擎控制台开通“流式语音识别大模型”后，可以在应用页面找到这三项"
        />
        <SecretInput
          {...test.marksOf(token)}
          label="Access Token"
          placeholder={stored.hasAccessToken ? "已配置；输入新的可替换" : ""}
          beside={
            stored.hasAccessToken && (
              <Button isBusy={clear.isBusy} disabled={test.isBusy} onClick={() => clear.run()}>
                清除
              </Button>
            )
          }
        />
        <TextField {...test.marksOf(resourceId)} label="Resource ID" placeholder="volc.bigasr.sauc.duration" />
        <SegmentedChoice<OutputMode>
          label="文字写到哪里"
          options={outputs}
          value={output.unsaved ?? stored.outputMode ?? "auto"}
          onChange={output.choose}
        />
        <Disclosure title="语言和常用词" isSearched isOpenAtFirst={Boolean(stored.language || stored.hotWords)}>
          <div className="flex flex-col gap-3">
            <TextField
              {...test.marksOf(language)}
              label="语言代码"
              description="留空时自动识别中文和英文"
              placeholder="zh-CN"
            />
            <TextField
              {...test.marksOf(hotWords)}
              label="常用词"
              description="人名、产品名等容易听错的词，用逗号分开"
            />
          </div>
        </Disclosure>
      </div>
      <ServiceTest
        label="测试连接"
        test={test}
        disabled={false}
        onTest={() => test.run(appId, token, resourceId, language, hotWords)}
      />
    </>
  );
}

/*
 * Sets up picture generation: a switch for the tool, the choice between the team account's service
 * and an own key, and the fields of the chosen provider. The card loads the stored settings and
 * hands them to `PictureService`, which derives from them all it shows. Fields save themselves,
 * and each save ends by reading the settings back and passing them up, so the card renders from
 * what was really stored. Changing the mode or provider and testing first commit the fields.
 */
import { useAtomValue, useStore } from "jotai";
import { toast } from "../../lib/toast";
import { accountAtom } from "../../state/account/account";
import { chatToolsAtom, toolScopeOf } from "../../state/chat-tools";
import { ToolSwitch } from "../../controls/tool-switch";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { useHostData } from "../../lib/use-host-data";
import { Button } from "../../ui/button";
import { Disclosure } from "../../ui/disclosure";
import { SecretInput } from "../../ui/secret-input";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { SettingGroup } from "../../ui/setting-group";
import { StatusNotice } from "../../ui/status-notice";
import { TextField } from "../../ui/text-field";
import { ServiceTest, useServiceTest } from "./service-access";
import { useSavedOnLeaving } from "../../lib/use-saved-on-leaving";

const TOOL_ID = "gpt-image";
const loadCredentials = () => desktopAPI.getChatToolCredentials(TOOL_ID);

/**
 * The first entry is also the fallback for a missing or unknown stored provider. `keyForm` is only
 * a placeholder; no key is checked against it.
 */
const providers = [
  { value: "openai", label: "OpenAI Images", keyLabel: "OpenAI API Key", keyForm: "sk-..." },
  { value: "xai", label: "xAI Grok Imagine", keyLabel: "xAI API Key", keyForm: "xai-..." },
] as const;

const modes = [
  { value: "official", label: "Riziro 官方" },
  { value: "byok", label: "自带 Key" },
] as const;

export function ImageGenerationCard() {
  // Undefined until the list contains the tool. Until then there is no switch, and the tool counts
  // as off.
  const tool = useAtomValue(chatToolsAtom)?.find(({ meta }) => meta.id === TOOL_ID);
  // `show` puts settings that were just read back in place of the loaded ones, without another
  // load.
  const {
    value: stored,
    failure,
    reload,
    show,
  } = useHostData("图片生成设置", loadCredentials, desktopAPI.getChatToolCredentials);
  return (
    <SettingGroup
      title="AI 图片生成"
      description="启用后 AI 可以画图，也可以修改你上传的图片。每张图片由你选择的服务商计费"
      actions={
        tool && (
          <ToolSwitch
            toolId={TOOL_ID}
            label="启用 AI 图片生成"
            checked={tool.enabled}
            failure="图片生成开关保存失败，请重试"
          />
        )
      }
    >
      {failure !== null && <StatusNotice message={failure} onRetry={reload} />}
      {failure === null && !stored && <StatusNotice isLoading message="加载中..." />}
      {failure === null && stored && <PictureService isOn={tool?.enabled === true} stored={stored} onStored={show} />}
    </SettingGroup>
  );
}

/**
 * The stored values are all text, flags too: `hasApiKey` is compared with "true".
 */
interface PictureServiceProps {
  isOn: boolean;
  stored: Record<string, string>;
  onStored(stored: Record<string, string>): void;
}

/** Who draws: the team account's service, or a provider. Each provider keeps its own key, address and model. */
function PictureService({ isOn, stored, onStored }: PictureServiceProps) {
  const account = useAtomValue(accountAtom);
  // The official service needs both the stored choice and an available account. With "official"
  // stored and no account, the mode shown is "byok".
  const mode = account.isAvailable && stored["mode"] === "official" ? "official" : "byok";
  // Empty address and model mean that the user has set none; the defaults then appear only as
  // placeholders.
  const { baseUrl = "", model = "", defaultBaseUrl, defaultModel } = stored;
  const store = useStore();
  const provider = providers.find(({ value }) => value === stored["provider"]) ?? providers[0];
  const hasKey = stored["hasApiKey"] === "true";
  const test = useServiceTest(TOOL_ID);

  // The test result goes first, since it was about the settings before this change. Reading back
  // matters most after a change of provider: only the provider's name is sent, and the key flag,
  // address and model to show come with the answer.
  async function save(changes: Record<string, string>): Promise<void> {
    test.forget();
    await desktopAPI.updateChatToolCredentials(TOOL_ID, changes, toolScopeOf(store));
    onStored(await loadCredentials());
  }
  // `fieldsOf` says which provider the values belong to. With "official" stored but "byok" shown
  // and OpenAI chosen, typing a model sends the model, `fieldsOf: "openai"` and `mode: "byok"`.
  // Where both modes agree, no mode is sent.
  const saveField = async (changes: Record<string, string>) => {
    // Shown as one's own key where there is no team account, whatever is stored.
    await save({ ...changes, fieldsOf: provider.value, ...(mode !== stored["mode"] && { mode }) });
    toast.success("图片生成设置已保存", { id: TOOL_ID });
  };
  // Starts empty instead of with the stored key, of which only `hasKey` is known here.
  const key = useSavedOnLeaving("", (apiKey) => saveField({ apiKey }));
  const address = useSavedOnLeaving(baseUrl, (typed) => saveField({ baseUrl: typed }));
  const modelName = useSavedOnLeaving(model, (typed) => saveField({ model: typed }));
  const fields = [key, address, modelName];
  // Removal has its own flag, and goes through `saveField` so that it names the provider whose key
  // is meant.
  const clear = useAction("API Key 没能清除", () => saveField({ removesKey: "true" }));
  const change = useAction("图片 provider 切换失败", async (field: "mode" | "provider", next: string) => {
    // Choosing what is already shown does nothing, and so also keeps the last test result.
    if (next === { mode, provider: provider.value }[field]) return;
    // Typed text is committed while the old provider is still the current one, because `saveField`
    // stores it under that name. If one field cannot be saved, the choice stays as it was.
    if ((await Promise.all(fields.map((each) => each.commit()))).includes(false)) return;
    await save({ [field]: next });
  });

  // With an own key, the test is also offered for one that is typed but not saved, as the run
  // commits the fields before it asks.
  return (
    <>
      <div className="flex flex-col gap-3 p-4">
        {account.isAvailable && (
          <SegmentedChoice
            label="使用方式"
            description={
              mode === "official" && `每张成功的图片扣 5 积分${account.isLoggedIn ? "" : "，需要先登录团队账号"}`
            }
            options={modes}
            value={mode}
            onChange={(next) => change.run("mode", next)}
            isBusy={change.isBusy}
            disabled={test.isBusy}
          />
        )}
        {mode === "byok" && (
          <>
            <SegmentedChoice
              label="服务商"
              options={providers}
              value={provider.value}
              onChange={(next) => change.run("provider", next)}
              isBusy={change.isBusy}
              disabled={test.isBusy}
            />
            <SecretInput
              {...test.marksOf(key)}
              label={provider.keyLabel}
              description={isOn && !hasKey && "已经启用，填写 API Key 之后 AI 就能画图"}
              placeholder={hasKey ? "已配置；输入新 Key 可替换" : provider.keyForm}
              beside={
                hasKey && (
                  <Button isBusy={clear.isBusy} disabled={test.isBusy} onClick={() => clear.run()}>
                    清除
                  </Button>
                )
              }
            />
            <Disclosure
              key={provider.value}
              title="接口地址和模型"
              isSearched
              isOpenAtFirst={baseUrl !== "" || model !== ""}
            >
              <div className="flex flex-col gap-3">
                <TextField
                  {...test.marksOf(address)}
                  label="接口地址"
                  description={`与 ${provider.label} 接口兼容的服务或网关。API Key、提示词和参考图会发往这个地址。`}
                  inputMode="url"
                  placeholder={defaultBaseUrl}
                />
                <TextField {...test.marksOf(modelName)} label="图片模型" placeholder={defaultModel} />
              </div>
            </Disclosure>
          </>
        )}
      </div>
      <ServiceTest
        label="测试图片服务"
        test={test}
        disabled={mode === "official" ? !account.isLoggedIn : !hasKey && !key.text.trim()}
        onTest={() => test.run(...fields)}
      />
    </>
  );
}

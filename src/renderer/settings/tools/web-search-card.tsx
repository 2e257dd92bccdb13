/*
 * Lets the user switch web search on and give it a key and, if wanted, another address. The card
 * needs two sources, the tool list in shared state and the credentials fetched from the host, and
 * draws the form only when both are there; a failure of either replaces the card with a notice.
 * All changes to key and address go through one save function, which writes, reads the credentials
 * back and hands them up to the card.
 */
import { useAtomValue, useStore } from "jotai";
import { useEffect } from "react";
import { toast } from "../../lib/toast";
import { chatToolsAtom, chatToolsFailureAtom, refreshChatTools, toolScopeOf } from "../../state/chat-tools";
import { ToolSwitch } from "../../controls/tool-switch";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { useHostData } from "../../lib/use-host-data";
import { Button } from "../../ui/button";
import { Disclosure } from "../../ui/disclosure";
import { ExternalLink } from "../../ui/external-link";
import { Notice } from "../../ui/notice";
import { SecretInput } from "../../ui/secret-input";
import { SettingGroup } from "../../ui/setting-group";
import { StatusNotice } from "../../ui/status-notice";
import { TextField } from "../../ui/text-field";
import { ServiceTest, useServiceTest } from "./service-access";
import { useSavedOnLeaving } from "../../lib/use-saved-on-leaving";

const TOOL_ID = "web-search";
const loadCredentials = () => desktopAPI.getChatToolCredentials(TOOL_ID);

export function WebSearchSettingsCard() {
  const store = useStore();
  const tool = useAtomValue(chatToolsAtom)?.find(({ meta }) => meta.id === TOOL_ID);
  const listFailure = useAtomValue(chatToolsFailureAtom);
  const credentials = useHostData("联网搜索设置", loadCredentials, desktopAPI.getChatToolCredentials);
  // Either failure is enough to block the form; that of the credentials is shown first when there
  // are two.
  const failure = credentials.failure ?? listFailure;
  useEffect(() => {
    if (failure !== null) toast.error("联网搜索设置加载失败，请重试", { id: TOOL_ID });
  }, [failure]);

  if (failure !== null) {
    // The notice does not tell which source failed, so the retry asks both again.
    const reload = () => {
      credentials.reload();
      refreshChatTools(store);
    };
    return (
      <Notice tone="danger" title="联网搜索设置加载失败" actions={<Button onClick={reload}>重试加载</Button>}>
        {failure}
      </Notice>
    );
  }
  // Past this line both the tool and its credentials are present, which the form below relies on.
  if (!tool || !credentials.value) return <StatusNotice isLoading message="加载中..." />;
  return (
    <SettingGroup
      title="联网搜索"
      description="启用后 AI 可以实时搜索互联网获取最新信息"
      actions={
        <ToolSwitch
          toolId={TOOL_ID}
          label="启用联网搜索"
          checked={tool.enabled}
          failure="联网搜索开关保存失败，请重试"
        />
      }
    >
      <div className="p-4 text-control text-muted-foreground">
        <p>
          联网搜索由 <strong className="font-medium text-foreground">Tavily</strong> 提供，启用后 AI
          可以搜索互联网获取实时信息。
        </p>
        <p className="mt-2">配置步骤：</p>
        <ol className="mt-0.5 list-decimal pl-5">
          <li>
            访问 <ExternalLink href="https://tavily.com">Tavily 官网</ExternalLink> 注册账号
          </li>
          <li>在控制台获取 API Key（免费额度每月 1000 次搜索）</li>
          <li>将 API Key 填入下方，然后开启开关</li>
        </ol>
      </div>
      <SearchAccess hasKey={tool.available} stored={credentials.value} onStored={credentials.show} />
    </SettingGroup>
  );
}

interface SearchAccessProps {
  /**
   * Comes from the availability of the tool in the list. The form itself never reads the key from
   * the stored credentials.
   */
  hasKey: boolean;
  stored: Record<string, string>;
  onStored(stored: Record<string, string>): void;
}

/** The key and the address of the search service, and whether the two work together. */
function SearchAccess({ hasKey, stored: { baseUrl = "", defaultBaseUrl }, onStored }: SearchAccessProps) {
  const store = useStore();
  // One test serves both fields and the button: the fields take their marks from it, and a run
  // receives both of them.
  const test = useServiceTest(TOOL_ID);

  // Each change carries a single field, so saving the address does not send the key, nor the other
  // way round.
  async function save(changes: { apiKey: string } | { baseUrl: string }): Promise<void> {
    test.forget();
    try {
      await desktopAPI.updateChatToolCredentials(TOOL_ID, changes, toolScopeOf(store));
      // Reading back instead of merging the change shows what the host now holds, including the
      // default address that serves as the placeholder.
      onStored(await loadCredentials());
      toast.success("联网搜索设置已保存", { id: TOOL_ID });
    } catch (error) {
      console.error("[联网搜索设置] 保存失败:", error);
      toast.error("联网搜索设置保存失败，输入已保留，请重新失焦或测试重试", { id: TOOL_ID });
      // Thrown again so that the two fields and the clear button learn of the failure; swallowed
      // here, it would look to them like a finished save.
      throw error;
    }
  }
  // An empty field says nothing about the key; only the button removes it.
  const key = useSavedOnLeaving("", (apiKey) => save({ apiKey }));
  // Unlike the key, an emptied address is a real value: it is saved as an empty text, which the
  // description of the field explains as a return to Tavily.
  const address = useSavedOnLeaving(baseUrl, (typed) => save({ baseUrl: typed }));
  // Removing is an ordinary save of an empty key, so it drops the test and reads back like the
  // others.
  const clear = useAction("API Key 没能清除", () => save({ apiKey: "" }));

  return (
    <>
      <div className="flex flex-col gap-3 p-4">
        <SecretInput
          {...test.marksOf(key)}
          label="API Key"
          secretName="联网搜索 API Key"
          placeholder={hasKey ? "已配置；输入新 Key 可替换" : "tvly-..."}
          beside={
            hasKey && (
              <Button isBusy={clear.isBusy} disabled={test.isBusy} onClick={() => clear.run()}>
                清除
              </Button>
            )
          }
        />
        <Disclosure title="使用其他搜索服务" isSearched isOpenAtFirst={baseUrl !== ""}>
          <TextField
            {...test.marksOf(address)}
            label="服务地址"
            description="与 Tavily 接口兼容的服务或网关。API Key 和搜索词会发往这个地址；留空则使用 Tavily。"
            inputMode="url"
            placeholder={defaultBaseUrl}
          />
        </Disclosure>
      </div>
      <ServiceTest
        label="测试连接"
        test={test}
        disabled={!hasKey && !key.text.trim()}
        onTest={() => test.run(key, address)}
      />
    </>
  );
}

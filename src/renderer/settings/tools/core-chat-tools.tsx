/*
 * Shows the chat tools of the current Core with a switch for each, and below web search a form for
 * its key. What the Core lists as its capabilities decides whether tools appear, whether they can
 * be switched and whether a key can be written. The tools come from shared atoms; after a key is
 * written the list is refreshed, and the form learns from it whether a key is stored. Calls about
 * the key carry the scope taken from the store at that moment.
 */
import type { ChatToolInfo } from "@riziro/shared/messages";
import { useAtomValue, useStore } from "jotai";
import { Fragment, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { coreTargetStateAtom } from "../../state";
import {
  chatToolsAtom,
  chatToolsFailureAtom,
  refreshChatTools,
  switchChatTool,
  toolScopeOf,
} from "../../state/chat-tools";
import { currentTarget } from "../../state/core-target/core-rules";
import { Button } from "../../ui/button";
import { ExternalLink } from "../../ui/external-link";
import { SecretInput } from "../../ui/secret-input";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { Switch } from "../../ui/switch";
import { TestResult } from "../../ui/test-result";

/**
 * The one tool here with a key form and a description of its own.
 */
const WEB_SEARCH = "web-search";

/** The tools of a Core's chats. They run there, with keys that stay there. */
export function CoreChatTools() {
  const store = useStore();
  // Without a current target the capabilities are empty, so the tools count as not supported and
  // no switch is shown.
  const { name = "当前 Core", capabilities = [] } = currentTarget(useAtomValue(coreTargetStateAtom)) ?? {};
  const tools = useAtomValue(chatToolsAtom) ?? [];
  const listFailure = useAtomValue(chatToolsFailureAtom);
  const [changeFailure, setChangeFailure] = useState<string | null>(null);
  // The error is caught inside the action, so it stays readable above the list until the next
  // switch is tried, and does not go on to `useAction`.
  const change = useAction("工具没有更改", async (toolId: string, enabled: boolean) => {
    setChangeFailure(null);
    await switchChatTool(store, toolId, enabled).catch((error: unknown) => setChangeFailure(failureText(error)));
  });
  // A failed change hides a failure of the list, because it answers what the user has just done.
  const failure = changeFailure ?? listFailure;
  // Separate from `isServed`: a Core may list its tools while the switches stay disabled.
  const mayConfigure = capabilities.includes("chat.tools.configure.v1");
  const isServed = capabilities.includes("chat.tools.v1");

  return (
    <SettingGroup>
      <p className="p-4 text-control text-muted-foreground">定义、配置和执行均由 {name} 持有。</p>
      {!isServed && <p className="p-4 text-control">当前 Core 版本不支持 Chat 工具管理。</p>}
      {isServed && failure && (
        <p role="alert" className="p-4 text-control text-danger">
          {failure}
        </p>
      )}
      {isServed &&
        tools.map((tool) => (
          <Fragment key={tool.meta.id}>
            <SettingRow label={tool.meta.name} description={descriptionOf(tool)}>
              <Switch
                aria-label={tool.meta.name}
                checked={tool.enabled}
                disabled={change.isBusy || !mayConfigure || tool.meta.id.startsWith("chat-")}
                onChange={(enabled) => change.run(tool.meta.id, enabled)}
              />
            </SettingRow>
            {tool.meta.id === WEB_SEARCH && (
              <SearchKey isStored={tool.available} mayWrite={capabilities.includes("chat.tools.credentials.v1")} />
            )}
          </Fragment>
        ))}
    </SettingGroup>
  );
}

const descriptionOf = ({ meta }: ChatToolInfo) =>
  meta.id === WEB_SEARCH ? "启用后 AI 可以实时搜索互联网获取最新信息" : meta.description;

/**
 * Writes, clears and tests the web search key. `isStored` is the tool's availability from the
 * list, not something this form remembers, and the key itself is not shown again.
 */
function SearchKey({ isStored, mayWrite }: { isStored: boolean; mayWrite: boolean }) {
  const store = useStore();
  const [typed, setTyped] = useState("");
  const [result, setResult] = useState<{ success: boolean; message: string } | null>(null);
  // A deed resolves to null when there is nothing to show below the form, as after saving, or to a
  // test result. A rejection becomes a failed result in the same place. The old result goes first,
  // so that it does not stand beside a new attempt.
  const { run, isBusy } = useAction("凭据操作失败", async (deed: () => Promise<typeof result>) => {
    setResult(null);
    setResult(await deed().catch((error) => ({ success: false, message: failureText(error, "凭据操作失败") })));
  });
  // Spaces alone count as empty: save stays disabled and a test writes nothing.
  const apiKey = typed.trim();

  // An empty key is how `clear` removes the stored one. The field is emptied only after the write
  // succeeded, so a key that could not be written stays there to be tried again.
  async function keep(key: string): Promise<void> {
    await desktopAPI.updateChatToolCredentials(WEB_SEARCH, { apiKey: key }, toolScopeOf(store));
    refreshChatTools(store);
    setTyped("");
  }
  const save = async () => {
    await keep(apiKey);
    toast.success("联网搜索凭据已保存到当前 Core");
    return null;
  };
  const clear = async () => {
    await keep("");
    toast.success("已清除当前 Core 的联网搜索凭据");
    return null;
  };
  // The test call carries no key, so a typed one is written first. If that write fails the test is
  // not run; with an empty field the stored key is tested.
  const test = async () => {
    if (apiKey) await keep(apiKey);
    return desktopAPI.testChatTool(WEB_SEARCH, toolScopeOf(store));
  };

  // Without the right to write, a stored key needs no words, and only a missing one is explained.
  if (!mayWrite) {
    if (isStored) return null;
    return (
      <p className="p-4 text-control text-muted-foreground">
        当前连接无权在此写入凭据（仅 Core owner 连接可配置）；也可在 Core 配置目录的 web-search.json 中设置 Tavily API
        Key。
      </p>
    );
  }
  return (
    <div className="flex flex-col gap-3 p-4">
      <p className="flex items-center gap-2 text-control">
        <span aria-hidden className={`size-2 rounded-full ${isStored ? "bg-success" : "bg-warning"}`} />
        <span className="flex-1">
          {isStored ? "当前 Core 已配置 Tavily 凭据" : "当前 Core 尚未配置 Tavily 凭据，联网搜索不可用"}
        </span>
        <ExternalLink href="https://tavily.com">
          {isStored ? "管理 Tavily 账号" : "去 Tavily 获取 API Key"}
        </ExternalLink>
      </p>
      <SecretInput
        label="Tavily API Key"
        secretName=" API Key"
        value={typed}
        placeholder={isStored ? "已配置；输入新 Key 可替换" : "填写 Tavily API Key"}
        disabled={isBusy}
        onChange={setTyped}
        onKeyDown={(event) => event.key === "Enter" && !event.nativeEvent.isComposing && apiKey && run(save)}
      />
      <div className="flex flex-wrap gap-2">
        <Button isBusy={isBusy} disabled={!apiKey} onClick={() => run(save)}>
          保存
        </Button>
        <Button disabled={isBusy} onClick={() => run(test)}>
          测试连接
        </Button>
        {isStored && (
          <Button kind="quiet" disabled={isBusy} onClick={() => run(clear)}>
            清除
          </Button>
        )}
      </div>
      <p className="text-caption text-muted-foreground">
        凭据只保存在当前 Core 的配置目录，桌面不回显明文；写入时设置文件权限为 0600。
      </p>
      {result && (
        <div role="status">
          <TestResult {...result} />
        </div>
      )}
    </div>
  );
}

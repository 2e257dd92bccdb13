/*
 * Begins an agent session in the current workspace and sends it a fixed prompt, which has the
 * agent install Feishu's command line tool and skills and lead the person through authorization.
 * The same prompt can be copied instead. The button hands its action to leaveEditsAtom rather than
 * running it directly, as the action closes the settings. The session has to exist before the
 * prompt can be sent, and the settings close only after that.
 */
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { WandSparkles } from "lucide-react";
import { notePlace } from "../../../../lib/hands";
import { toast } from "../../../../lib/toast";
import { useAction } from "../../../../lib/use-action";
import { createAgentSession, leaveEditsAtom } from "../../../../state";
import { agentWorkspacesAtom, currentWorkspaceIdAtom, sendWhenReady } from "../../../../state/agents";
import { settingsOpenAtom } from "../../../../state/settings/settings-dialog";
import { Button } from "../../../../ui/button";
import { SettingGroup } from "../../../../ui/setting-group";
import { CopyButton } from "../../../../ui/copy-button";

/**
 * Serves both the copy button and the session. The order of steps matters: the tool needs npm, the
 * login needs an app configuration, and the final check needs the login.
 */
const prompt = [
  "请给当前工作区加上飞书能力，一步一步来，每一步先说明要做什么：",
  "1. 检查 Node.js 和 npm 是否可用；不可用就告诉我怎么安装，然后停下。",
  "2. 用 `npm install --global @larksuite/cli@latest` 安装官方的飞书命令行工具，再运行 `lark-cli --version` 确认。",
  "3. 用 `npx skills add larksuite/cli -y` 取得官方 Skills，把它们放进这个工作区的 Skills 目录，不要放到全局。",
  "4. 如果还没有应用配置，运行 `lark-cli config init --new`，把授权链接给我，等我在浏览器里完成。",
  "5. 运行 `lark-cli auth login --recommend`，同样把授权链接给我，等我确认。",
  "6. 运行 `lark-cli auth status` 检查登录状态，最后用一次只读的调用（例如查看今天的日程）验证。",
  "不要输出或保存任何密钥、令牌；需要更多权限时，先说明用途再问我。",
].join("\n");

/** What an agent can do in Feishu's documents and calendars, it sets up itself. */
export function CapabilitySession() {
  const store = useStore();
  const workspaceId = useAtomValue(currentWorkspaceIdAtom);
  // Undefined if no workspace has the current id; the button is then disabled and the text asks
  // for a choice.
  const workspace = useAtomValue(agentWorkspacesAtom).find(({ id }) => id === workspaceId);
  const closeSettings = useSetAtom(settingsOpenAtom);
  const leave = useSetAtom(leaveEditsAtom);
  const begin = useAction("创建配置会话失败，请重试。", async () => {
    if (!workspace) return void toast.error("请先选择一个工作区");
    const sessionId = await createAgentSession(store, notePlace(), { workspaceId: workspace.id });
    // Without an id nothing is sent, and the settings stay open for another try.
    if (!sessionId) return void toast.error("创建配置会话失败");
    // Not awaited, so the settings close without waiting for an answer from the agent.
    sendWhenReady(store, { sessionId, message: prompt });
    closeSettings(false);
    toast.success(`已在「${workspace.name}」开始配置`);
  });
  return (
    <SettingGroup
      title="给当前工作区增加飞书能力"
      description="可选。Riziro 会在当前工作区创建配置会话，自动安装 CLI、放置官方 Skills 并引导授权。普通 Bot 收发消息不需要这一步。"
    >
      <div className="flex flex-wrap items-center gap-2 p-4">
        <p className="min-w-40 flex-1 text-control text-muted-foreground">
          {workspace ? `目标工作区：${workspace.name}` : "请先选择工作区"}
        </p>
        <CopyButton text={prompt} label="复制提示词" copiedLabel="已复制" notice="配置提示词已复制" />
        <Button icon={<WandSparkles />} disabled={!workspace} isBusy={begin.isBusy} onClick={() => leave(begin.run)}>
          {begin.isBusy ? "正在打开配置会话…" : "在当前工作区配置"}
        </Button>
      </div>
    </SettingGroup>
  );
}

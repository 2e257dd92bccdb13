import { useAtomValue } from "jotai";
import { FolderOpen, Puzzle } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { useAction } from "../../lib/use-action";
import { pluginsAtom } from "../../state/plugins/plugins";
import { Button } from "../../ui/button";
import { Confirmation } from "../../ui/confirmation";
import { EmptyState } from "../../ui/empty-state";
import { SettingGroup } from "../../ui/setting-group";
import { StatusNotice } from "../../ui/status-notice";
import { PluginCard } from "./plugin-card";

export function PluginsTab() {
  const plugins = useAtomValue(pluginsAtom);
  const [replaced, setReplaced] = useState<{ path: string; message: string } | null>(null);
  const [failure, setFailure] = useState<string | null>(null);

  async function install(path: string, replace: boolean): Promise<void> {
    const result = await desktopAPI.installPlugin(path, replace);
    if (!result.ok && result.status === "conflict") return setReplaced({ path, message: result.message });
    if (!result.ok) throw new Error(result.message);
    toast.success(result.message);
    setReplaced(null);
    await reviewNew(result.plugin?.manifest.id);
  }
  const { run: choose, isBusy } = useAction("插件安装失败", async (kind: "zip" | "folder") => {
    const path = await desktopAPI.selectPluginPackage(kind);
    if (path) await install(path, false);
  });
  const { run: replace, isBusy: isReplacing } = useAction("插件操作失败", async (path: string) => {
    setFailure(null);
    try {
      await install(path, true);
    } catch (error) {
      setFailure(failureText(error));
      throw error;
    }
  });

  return (
    <>
      <SettingGroup
        title="已安装的插件"
        description="插件可以在对话旁边显示自己的页面、为 Agent 提供工具，或为对话选择模型。它只能做你允许的事。"
        actions={
          <>
            <Button isBusy={isBusy} onClick={() => choose("zip")}>
              从 ZIP 安装…
            </Button>
            <Button isBusy={isBusy} onClick={() => choose("folder")}>
              从文件夹安装…
            </Button>
            <Button icon={<FolderOpen />} onClick={() => void desktopAPI.openPluginsFolder()}>
              打开插件目录
            </Button>
          </>
        }
      >
        {plugins === null && <StatusNotice isLoading message="正在读取插件…" />}
        {plugins?.length === 0 && (
          <EmptyState icon={<Puzzle />} title="还没有插件" description="选择一个插件包来安装它。" />
        )}
        {plugins?.map((plugin) => (
          <PluginCard key={plugin.manifest.id} plugin={plugin} />
        ))}
      </SettingGroup>
      <Confirmation
        isOpen={replaced !== null}
        title="替换已安装的插件？"
        description={
          <>
            {replaced?.message}。它的数据、授权和入口位置会保留；新版本要求更多权限时会再问你。
            {failure && <span className="mt-2 block text-danger">{failure}</span>}
          </>
        }
        confirmLabel="替换插件"
        isBusy={isReplacing}
        onConfirm={() => replaced && replace(replaced.path)}
        onCancel={() => setReplaced(null)}
      />
    </>
  );
}

/** Whoever has just installed something sees at once what it wants. */
async function reviewNew(pluginId: string | undefined): Promise<void> {
  const plugin = (await desktopAPI.listPlugins()).find(({ manifest }) => manifest.id === pluginId);
  if (plugin?.asks) await desktopAPI.authorizePlugin(plugin.manifest.id);
}

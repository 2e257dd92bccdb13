import type { PluginOperationResult } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { FolderOpen, Puzzle } from "lucide-react";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useHostData } from "../../lib/use-host-data";
import { pluginsAtom } from "../../state/plugins/plugins";
import { Button } from "../../ui/button";
import { EmptyState } from "../../ui/empty-state";
import { SettingGroup } from "../../ui/setting-group";
import { StatusNotice } from "../../ui/status-notice";
import { ConfirmedChange, report, useIsChanging, usePluginChange } from "./plugin-change";
import { PluginCard } from "./plugin-card";
import { UnreadablePluginCard } from "./unreadable-plugin-card";

export function PluginsTab() {
  const plugins = useAtomValue(pluginsAtom);
  const { value: unreadable, reload } = useHostData("不能使用的插件", desktopAPI.listUnreadablePlugins);
  useEffect(() => desktopAPI.onPluginsChanged(reload), [reload]);
  const isChanging = useIsChanging();
  const [conflict, setConflict] = useState({ isAsked: false, path: "", message: "" });
  // The conflict can be read until its dialog has gone.
  const endConflict = () => setConflict({ ...conflict, isAsked: false });

  const choose = usePluginChange("插件安装失败", async (kind: "zip" | "folder") => {
    const path = await desktopAPI.selectPluginPackage(kind);
    if (!path) return;
    const result = await desktopAPI.installPlugin(path);
    if (!result.ok && result.status === "conflict") {
      return setConflict({ isAsked: true, path, message: result.message });
    }
    report(result);
    await reviewNew(result);
  });

  return (
    <>
      <SettingGroup
        title="已安装的插件"
        description="插件可以在对话旁边显示自己的页面、为 Agent 提供工具，或为对话选择模型。它只能做你允许的事。"
        actions={
          <>
            <Button isBusy={choose.isBusy} disabled={isChanging && !choose.isBusy} onClick={() => choose.run("zip")}>
              从 ZIP 安装…
            </Button>
            <Button isBusy={choose.isBusy} disabled={isChanging && !choose.isBusy} onClick={() => choose.run("folder")}>
              从文件夹安装…
            </Button>
            <Button icon={<FolderOpen />} onClick={() => void desktopAPI.openPluginsFolder()}>
              打开插件目录
            </Button>
          </>
        }
      >
        {plugins === null && <StatusNotice isLoading message="正在读取插件…" />}
        {plugins?.length === 0 && unreadable?.length === 0 && (
          <EmptyState icon={<Puzzle />} title="还没有插件" description="选择一个插件包来安装它。" />
        )}
        {plugins?.map((plugin) => (
          <PluginCard
            key={plugin.manifest.id}
            plugin={plugin}
            hasNamesake={plugins.some(
              ({ manifest: { id, name } }) => id !== plugin.manifest.id && name === plugin.manifest.name,
            )}
          />
        ))}
        {unreadable?.map((plugin) => (
          <UnreadablePluginCard key={plugin.id} {...plugin} />
        ))}
      </SettingGroup>
      <ConfirmedChange
        isOpen={conflict.isAsked}
        title="替换已安装的插件？"
        description={`${conflict.message}。它的数据、授权和入口位置会保留；新版本要求更多权限时会再问你。`}
        confirmLabel="替换插件"
        change={async () => {
          const result = await desktopAPI.installPlugin(conflict.path, true);
          report(result);
          endConflict();
          await reviewNew(result);
        }}
        onClose={endConflict}
      />
    </>
  );
}

/** Whoever has just installed something sees at once what it wants. */
async function reviewNew(result: PluginOperationResult): Promise<void> {
  const id = result.ok ? result.plugin?.manifest.id : undefined;
  const plugin = (await desktopAPI.listPlugins()).find(({ manifest }) => manifest.id === id);
  if (plugin?.asks) await desktopAPI.authorizePlugin(plugin.manifest.id);
}

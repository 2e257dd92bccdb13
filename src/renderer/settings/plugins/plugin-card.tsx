import type { PluginListEntry } from "@riziro/shared/messages";
import { isPlacementDeclared, PLUGIN_PERMISSIONS } from "@riziro/shared/plugins";
import { useStore } from "jotai";
import { ArrowUpRight, ShieldCheck, Trash2 } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { openPluginPage } from "../../state/plugins/open-plugin-page";
import { Badge } from "../../ui/badge";
import { Button } from "../../ui/button";
import { Confirmation } from "../../ui/confirmation";
import { IconButton } from "../../ui/icon-button";
import { Switch } from "../../ui/switch";

const questions = {
  new: "需要你的授权才能使用下列能力。",
  more: "新版本要求更多能力；在你同意之前，它只能做原来允许的事。",
  changed: "插件文件被改动过，授权已暂停。",
};

export function PluginCard({ plugin }: { plugin: PluginListEntry }) {
  const { manifest, enabled, grantedPermissions, revoked, asks } = plugin;
  const { id, name } = manifest;
  const store = useStore();
  const [isRemoving, setIsRemoving] = useState(false);

  const toggle = useAction("插件状态更新失败", async (isEnabled: boolean) => {
    const result = await desktopAPI.setPluginEnabled(id, isEnabled);
    if (!result.ok) throw new Error(result.message);
    toast.success(result.message);
  });
  const remove = useAction("插件操作失败", async () => {
    const result = await desktopAPI.removePlugin(id);
    if (!result.ok) throw new Error(result.message);
    toast.success(result.message);
    setIsRemoving(false);
  });
  const review = useAction("插件授权失败", async () => void (await desktopAPI.authorizePlugin(id)));
  const open = useAction("无法打开插件", (page: { id: string; title: string }) =>
    openPluginPage(store, { pluginId: id, page, placement: "settings" }),
  );
  const pages = (manifest.contributes.pages ?? []).filter((page) => isPlacementDeclared(page, "settings"));

  return (
    <article aria-label={name} className="flex flex-col gap-2.5 px-4 py-3">
      <header className="flex items-center gap-2">
        <h4 className="one-line min-w-0 text-control font-medium">{name}</h4>
        <span className="text-caption text-muted-foreground tabular-nums">v{manifest.version}</span>
        <Badge tone={enabled ? "success" : "neutral"}>{enabled ? "已启用" : "已停用"}</Badge>
        <span className="flex-1" />
        <IconButton label={`卸载 ${name}`} icon={<Trash2 />} onClick={() => setIsRemoving(true)} />
        <Switch
          aria-label={`${name}${enabled ? "停用" : "启用"}`}
          checked={enabled}
          isBusy={toggle.isBusy}
          onChange={toggle.run}
        />
      </header>
      <p className="text-caption wrap-anywhere text-muted-foreground">{manifest.description ?? "未提供插件描述。"}</p>
      {asks && <p className="text-caption text-warning">{questions[asks]}</p>}
      {manifest.permissions && (
        <div className="flex flex-wrap gap-1.5">
          {manifest.permissions.map((permission) => {
            const isGranted = permission === "pluginStorage" || grantedPermissions.includes(permission);
            const state = revoked ? "已撤销" : isGranted ? "已授权" : "待授权";
            return (
              <Badge key={permission} tone={isGranted && !revoked ? "neutral" : "warning"}>
                {PLUGIN_PERMISSIONS[permission]} · {state}
              </Badge>
            );
          })}
        </div>
      )}
      <div className="flex flex-wrap gap-2">
        <Button size="small" icon={<ShieldCheck />} isBusy={review.isBusy} onClick={() => review.run()}>
          查看并授权能力
        </Button>
        {enabled &&
          pages.map((page) => (
            <Button key={page.id} size="small" icon={<ArrowUpRight />} onClick={() => open.run(page)}>
              {page.title}
            </Button>
          ))}
      </div>
      <Confirmation
        isOpen={isRemoving}
        title={`卸载「${name}」？`}
        description="它的页面和工具会消失，授权也会撤回。插件保存的数据会留下，重新安装后还能使用。"
        confirmLabel="卸载插件"
        tone="danger"
        isBusy={remove.isBusy}
        onConfirm={() => remove.run()}
        onCancel={() => setIsRemoving(false)}
      />
    </article>
  );
}

import type { PluginListEntry } from "@riziro/shared/messages";
import { isPlacementDeclared, PLUGIN_PERMISSIONS } from "@riziro/shared/plugins";
import { useStore } from "jotai";
import { ArrowUpRight, ShieldCheck, ShieldOff, Trash2 } from "lucide-react";
import { useState } from "react";
import { rightsQuestions } from "../../controls/plugins/rights-questions";
import { dateText } from "../../lib/date-text";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { openPluginPage } from "../../state/plugins/open-plugin-page";
import { Badge } from "../../ui/badge";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { Switch } from "../../ui/switch";
import { PagePlaces } from "./page-places";
import { ConfirmedChange, ConfirmedRemoval, report, useIsChanging, usePluginChange } from "./plugin-change";
import { PluginCredential } from "./plugin-credential";

const dateFormat = dateText({ dateStyle: "medium", timeStyle: "short" });

interface PluginCardProps {
  plugin: PluginListEntry;
  /** Names are the authors' own choice: another plugin has the same. */
  hasNamesake: boolean;
}

export function PluginCard({ plugin, hasNamesake }: PluginCardProps) {
  const { manifest, enabled, installedAt, grantedPermissions, asks } = plugin;
  const { id, name, publisher, network } = manifest;
  const pages = manifest.contributes.pages ?? [];
  const store = useStore();
  const isChanging = useIsChanging();
  const [asked, setAsked] = useState<"remove" | "revoke" | null>(null);

  const toggle = usePluginChange("插件状态更新失败", async (isEnabled: boolean) =>
    report(await desktopAPI.setPluginEnabled(id, isEnabled)),
  );
  const review = useAction("插件授权失败", async () => void (await desktopAPI.authorizePlugin(id)));
  const open = useAction("无法打开插件", (page: { id: string; title: string }) =>
    openPluginPage(store, { pluginId: id, page, placement: "settings" }),
  );
  const facts = [
    `安装于 ${dateFormat(installedAt)}`,
    publisher && `作者 ${publisher}`,
    `${pages.length} 个页面`,
    hasNamesake && id,
  ];

  return (
    <article aria-label={name} className="flex flex-col gap-2.5 px-4 py-3">
      <header className="flex items-center gap-2">
        <h4 className="one-line min-w-0 text-control font-medium">{name}</h4>
        <span className="text-caption text-muted-foreground tabular-nums">v{manifest.version}</span>
        <Badge tone={enabled ? "success" : "neutral"}>{enabled ? "已启用" : "已停用"}</Badge>
        <span className="flex-1" />
        <IconButton label={`卸载 ${name}`} icon={<Trash2 />} isBusy={isChanging} onClick={() => setAsked("remove")} />
        <Switch
          aria-label={`启用 ${name}`}
          checked={enabled}
          isBusy={toggle.isBusy}
          disabled={isChanging && !toggle.isBusy}
          onChange={toggle.run}
        />
      </header>
      <p className="text-caption wrap-anywhere text-muted-foreground">{manifest.description ?? "未提供插件描述。"}</p>
      <p className="text-caption wrap-anywhere text-muted-foreground">{facts.filter(Boolean).join(" · ")}</p>
      {asks && <p className="text-caption text-warning">{rightsQuestions[asks]}</p>}
      <Permissions plugin={plugin} />
      {network && (
        <p className="text-caption wrap-anywhere text-muted-foreground">网络服务：{network.origins.join("、")}</p>
      )}
      {network?.credentials?.map((credential) => (
        <PluginCredential
          key={credential.id}
          pluginId={id}
          credential={credential}
          isEntered={plugin.enteredCredentials.includes(credential.id)}
        />
      ))}
      <div className="flex flex-wrap gap-2">
        <Button
          size="small"
          icon={<ShieldCheck />}
          isBusy={review.isBusy}
          disabled={isChanging}
          onClick={() => review.run()}
        >
          查看并授权能力
        </Button>
        <Button
          size="small"
          icon={<ShieldOff />}
          disabled={isChanging || (grantedPermissions.length === 0 && asks !== "changed")}
          onClick={() => setAsked("revoke")}
        >
          撤销授权
        </Button>
        {enabled &&
          pages
            .filter((page) => isPlacementDeclared(page, "settings"))
            .map((page) => (
              <Button
                key={page.id}
                size="small"
                icon={<ArrowUpRight />}
                disabled={isChanging}
                onClick={() => open.run(page)}
              >
                {page.title}
              </Button>
            ))}
      </div>
      {enabled && <PagePlaces plugin={plugin} />}
      <ConfirmedRemoval id={id} name={name} isOpen={asked === "remove"} onClose={() => setAsked(null)} />
      <ConfirmedChange
        isOpen={asked === "revoke"}
        title={`撤销「${name}」的授权？`}
        description="它正在做的事会停下，打开的页面会重新载入，没有保存的内容会丢失。插件仍然装着，重新授权后可以继续使用。"
        confirmLabel="撤销授权"
        tone="danger"
        change={() => desktopAPI.revokePluginPermissions(id)}
        onClose={() => setAsked(null)}
      />
    </article>
  );
}

function Permissions({ plugin: { manifest, grantedPermissions, revoked } }: { plugin: PluginListEntry }) {
  if (!manifest.permissions?.length) return null;
  return (
    <div className="flex flex-wrap gap-1.5">
      {manifest.permissions.map((permission) => {
        // What a plugin keeps for itself needs nobody's leave.
        const isGranted = permission === "pluginStorage" || (!revoked && grantedPermissions.includes(permission));
        const state = isGranted ? "已授权" : revoked ? "已撤销" : "待授权";
        return (
          <Badge key={permission} tone={isGranted ? "neutral" : "warning"}>
            {PLUGIN_PERMISSIONS[permission]} · {state}
          </Badge>
        );
      })}
    </div>
  );
}

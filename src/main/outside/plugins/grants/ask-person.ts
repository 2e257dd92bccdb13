import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import { PLUGIN_PERMISSIONS, type PluginManifest } from "@riziro/shared/plugins";
import { plain } from "../packages/manifest";
import { askedBy } from ".";

export interface PersonPorts {
  dialogs: Pick<DesktopRuntime["dialogs"], "showMessage">;
  nameOfWorkspace(id: string): string | undefined;
}

/** Shows all that the plugin asks for, and answers whether the person allows it. */
export async function askPerson(
  { dialogs, nameOfWorkspace }: PersonPorts,
  manifest: PluginManifest,
  window: DesktopWindow,
): Promise<boolean> {
  const asked = askedBy(manifest);
  const inDetail = (list: readonly string[] | undefined) => (list?.length ? `（${list.map(plain).join("、")}）` : "");
  const lines = [
    ...asked.permissions.map((permission) => PLUGIN_PERMISSIONS[permission]),
    ...asked.origins.map((origin) => `网络：${origin}`),
    ...asked.workspaceScopes.map(
      ({ workspaceId, prefixes }) => `工作区：${nameOfWorkspace(workspaceId) ?? workspaceId}${inDetail(prefixes)}`,
    ),
    ...asked.providerScopes.map(({ providerId, fields }) => `模型供应商：${providerId}${inDetail(fields)}`),
  ];
  const detail = lines.length > 0 ? lines.map((line) => `• ${line}`).join("\n") : "此插件没有申请宿主能力。";
  const answer = await dialogs.showMessage({
    window,
    kind: "info",
    title: "插件能力授权",
    text: `允许「${manifest.name}」使用以下能力？\n\n${detail}`,
    buttons: ["取消", "允许"],
    defaultButton: 0,
    cancelButton: 0,
  });
  return answer === 1;
}

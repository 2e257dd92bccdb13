import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import { PLUGIN_PERMISSIONS, type PluginManifest } from "@riziro/shared/plugins";
import { plain } from "../packages/manifest";
import { askedBy } from ".";

export interface PersonPorts {
  dialogs: Pick<DesktopRuntime["dialogs"], "showMessage">;
  nameOfWorkspace(id: string): string | undefined;
}

/** Boxes of the system are no higher than the screen, and some cut their text off. */
const MOST_LINES = 12;
const PART_OF_LINE = /.{1,80}/gsu;

/** In as many boxes as it takes. Only the last one can allow anything. */
function pagesOf(lines: readonly string[]): string[][] {
  const parts = lines.flatMap((line) => `• ${line}`.match(PART_OF_LINE) ?? []);
  return Array.from({ length: Math.ceil(parts.length / MOST_LINES) }, (_, page) =>
    parts.slice(page * MOST_LINES, (page + 1) * MOST_LINES),
  );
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
  const pages = lines.length > 0 ? pagesOf(lines) : [["此插件没有申请宿主能力。"]];
  for (const [place, page] of pages.entries()) {
    const isLast = place === pages.length - 1;
    const count = pages.length > 1 ? `（第 ${place + 1} 页，共 ${pages.length} 页）` : "";
    const answer = await dialogs.showMessage({
      window,
      kind: "info",
      title: "插件能力授权",
      text: `允许「${manifest.name}」使用以下能力？${count}\n\n${page.join("\n")}`,
      buttons: ["取消", isLast ? "允许" : "看下一页"],
      defaultButton: 0,
      cancelButton: 0,
    });
    if (answer !== 1) return false;
  }
  return true;
}

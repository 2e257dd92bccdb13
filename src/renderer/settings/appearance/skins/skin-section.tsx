import type { SkinInfo, SkinInstallResult } from "@riziro/shared/messages";
import { useAtomValue, useStore } from "jotai";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { useChoice } from "../../../lib/use-choice";
import { refreshSkins } from "../../../state/theme/skins";
import { chooseTheme } from "../../../state/theme/theme-settings";
import { skinsAtom, themeModeAtom, themeStyleAtom } from "../../../state/theme/theme-state";
import { Confirmation } from "../../../ui/confirmation";
import { SkinManager, type ImportKind } from "./skin-manager";

const sources = {
  zip: { select: desktopAPI.selectSkinZip, install: desktopAPI.installSkinZip },
  folder: { select: desktopAPI.selectSkinFolder, install: desktopAPI.installSkinFolder },
};

function show({ ok, message }: SkinInstallResult): void {
  if (ok) toast.success(message);
  else toast.error(message);
}

/** Joins the skin manager with the host, and asks before a skin is replaced or deleted. */
export function SkinSection() {
  const store = useStore();
  const skins = useAtomValue(skinsAtom);
  const [error, setError] = useState<string | null>(null);
  const [conflict, setConflict] = useState<{ kind: ImportKind; path: string; name: string } | null>(null);
  const [doomed, setDoomed] = useState<SkinInfo | null>(null);

  const { choose: select } = useChoice("皮肤没能应用", async (themeStyle: string) => {
    if (!(await desktopAPI.getSkinCss(themeStyle))) throw new Error("它的 skin.css 缺失，或没有通过安全检查");
    await chooseTheme(store, { themeMode: "special", themeStyle }, "皮肤没能应用");
  });
  const refresh = useAction("皮肤库没能读取", async () => {
    setError(null);
    await refreshSkins(store).catch((failure: unknown) => setError(`皮肤库读取失败：${failureText(failure)}`));
  });
  const add = useAction("皮肤没能导入", async (kind: ImportKind) => {
    const path = await sources[kind].select();
    if (!path) return;
    const result = await sources[kind].install(path);
    if (result.status === "conflict") setConflict({ kind, path, name: result.skin?.name ?? "" });
    else show(result);
  });
  const replace = useAction("皮肤没能替换", async () => {
    show(await sources[conflict!.kind].install(conflict!.path, true));
    setConflict(null);
  });
  const remove = useAction("皮肤没能删除", async () => {
    show(await desktopAPI.deleteUserSkin(doomed!.id));
    setDoomed(null);
  });
  const openFolder = useAction("皮肤文件夹没能打开", async () => void (await desktopAPI.openUserSkinsFolder()));

  return (
    <>
      <SkinManager
        skins={skins ?? []}
        themeMode={useAtomValue(themeModeAtom)}
        themeStyle={useAtomValue(themeStyleAtom)}
        isBusy={[add, refresh, remove, replace].some(({ isBusy }) => isBusy)}
        isLoading={skins === null}
        error={error}
        onSelect={select}
        onImport={add.run}
        onRefresh={refresh.run}
        onOpenFolder={openFolder.run}
        onDelete={setDoomed}
      />
      <Confirmation
        isOpen={conflict !== null}
        title="替换已有的皮肤？"
        description={`皮肤「${conflict?.name}」已存在。替换后，原来的文件不再保留。`}
        confirmLabel="替换"
        isBusy={replace.isBusy}
        onConfirm={replace.run}
        onCancel={() => setConflict(null)}
      />
      <Confirmation
        isOpen={doomed !== null}
        title="删除皮肤？"
        description={`「${doomed?.name}」的文件会从这台电脑上删除，无法撤销。`}
        confirmLabel="删除皮肤"
        tone="danger"
        isBusy={remove.isBusy}
        onConfirm={remove.run}
        onCancel={() => setDoomed(null)}
      />
    </>
  );
}

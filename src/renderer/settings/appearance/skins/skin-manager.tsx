import type { SkinInfo } from "@riziro/shared/messages";
import type { ThemeMode } from "@riziro/shared/settings";
import { BookOpen, FolderOpen, RefreshCw } from "lucide-react";
import { useState } from "react";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { SettingGroup } from "../../../ui/setting-group";
import { StatusNotice } from "../../../ui/status-notice";
import { SkinGridSection } from "./skin-grid";
import { SkinGuideDialog } from "./skin-guide";

export type ImportKind = "zip" | "folder";

interface SkinManagerProps {
  skins: readonly SkinInfo[];
  themeMode: ThemeMode;
  themeStyle: string;
  /** An import, deletion or refresh is under way. */
  isBusy: boolean;
  isLoading: boolean;
  error: string | null;
  onSelect(id: string): void;
  onImport(kind: ImportKind): void;
  onRefresh(): void;
  onOpenFolder(): void;
  onDelete(skin: SkinInfo): void;
}

export function SkinManager(props: SkinManagerProps) {
  const { skins, isBusy, isLoading, error, onImport, onRefresh } = props;
  const [isGuideOpen, setIsGuideOpen] = useState(false);
  const grid = {
    usedId: props.themeMode === "special" ? props.themeStyle : null,
    isDisabled: isBusy || isLoading,
    onSelect: props.onSelect,
  };
  return (
    <SettingGroup
      title="皮肤管理器"
      description="导入 ZIP 或文件夹皮肤；用户皮肤存放在本机，不会同步到云端。"
      actions={
        <>
          <Button size="small" kind="quiet" icon={<BookOpen />} onClick={() => setIsGuideOpen(true)}>
            制作指南
          </Button>
          <Button size="small" disabled={isBusy} onClick={() => onImport("zip")}>
            导入 ZIP
          </Button>
          <Button size="small" disabled={isBusy} onClick={() => onImport("folder")}>
            导入文件夹
          </Button>
          <IconButton size="small" label="刷新皮肤库" icon={<RefreshCw />} disabled={isBusy} onClick={onRefresh} />
        </>
      }
    >
      <div aria-busy={isBusy || isLoading} className="flex flex-col gap-4 p-4">
        {isLoading && <StatusNotice isLoading message="正在读取皮肤库…" />}
        {error && (
          <div role="alert" className="flex items-center gap-3 text-control text-danger">
            <span className="min-w-0 flex-1 wrap-anywhere select-text">{error}</span>
            <Button size="small" disabled={isBusy} onClick={onRefresh}>
              重试读取
            </Button>
          </div>
        )}
        <SkinGridSection {...grid} title="内置皮肤" skins={skins.filter(({ builtin }) => builtin)} />
        <SkinGridSection
          {...grid}
          title="我的皮肤"
          skins={skins.filter(({ builtin }) => !builtin)}
          onDelete={props.onDelete}
          empty={
            <p className="text-control text-muted-foreground">尚未导入皮肤。可导入 ZIP，或直接选择一个皮肤文件夹。</p>
          }
        />
        <div className="flex">
          <Button size="small" icon={<FolderOpen />} disabled={isBusy} onClick={props.onOpenFolder}>
            打开皮肤目录
          </Button>
        </div>
      </div>
      <SkinGuideDialog isOpen={isGuideOpen} onClose={() => setIsGuideOpen(false)} />
    </SettingGroup>
  );
}

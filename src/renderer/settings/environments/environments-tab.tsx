/*
 * Lists the environments and lets somebody open, create, edit or delete them. The list comes from
 * the desktop through useHostData. Opening and saving ask for it again, while deleting puts the
 * answer of the request in its place. One action for opening is shared by all rows, and while it
 * runs the other buttons are disabled, so that the list is not changed underneath it.
 */
import type { ExecutionEnvironment } from "@riziro/shared/messages";
import { Plus, RefreshCw, Trash2 } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useHostData } from "../../lib/use-host-data";
import { useTurn } from "../../state/core-target/leave-target";
import { AskingFirst } from "../../ui/asking-first";
import { Badge } from "../../ui/badge";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { StatusNotice } from "../../ui/status-notice";
import { EnvironmentForm } from "./environment-form";
import { kindLabels } from "./kinds";

/** Where agents work: here, with a paired Core, or on a host to which one is brought. */
export function EnvironmentsTab() {
  const { value: list, failure, isLoading, reload, show } = useHostData("执行环境", desktopAPI.listEnvironments);
  // Three states in one: null means that no form is shown, "new" an empty one, and an environment
  // the one being edited. The form is mounted anew for each opening, so its drafts start from the
  // right values.
  const [edited, setEdited] = useState<ExecutionEnvironment | "new" | null>(null);
  // Tells which row shows the progress, as `open` knows only that something is being opened. It is
  // not cleared afterwards, because it counts only together with open.isBusy.
  const [openingId, setOpeningId] = useState<string>();
  const open = useTurn("环境没能打开", async ({ id, name }: ExecutionEnvironment) => {
    // Set before the request, so that the spinner is on the right row while it runs.
    setOpeningId(id);
    await desktopAPI.openEnvironment(id);
    toast.success(`已打开环境：${name}`);
    // Opening can change which environment is the current one, and the badge is drawn from the
    // list's currentId.
    reload();
  });
  return (
    <SettingGroup
      description="会话在所选环境中执行；线路、凭据与端口由应用自动处理。"
      actions={
        <>
          <Button
            size="small"
            kind="quiet"
            icon={<RefreshCw />}
            isBusy={isLoading}
            disabled={open.isBusy}
            onClick={reload}
          >
            刷新
          </Button>
          <Button size="small" icon={<Plus />} disabled={open.isBusy} onClick={() => setEdited("new")}>
            新建环境
          </Button>
        </>
      }
    >
      {failure && <StatusNotice message={`环境加载失败：${failure}`} onRetry={reload} />}
      {!list && !failure && <StatusNotice isLoading message="正在加载环境…" />}
      {list?.environments.length === 0 && <SettingRow label="还没有环境。新建一个开始。" />}
      {list?.environments.map((environment) => (
        <SettingRow
          key={environment.id}
          label={
            <span className="flex items-center gap-2">
              {environment.name}
              {environment.id === list.currentId && <Badge tone="primary">当前</Badge>}
            </span>
          }
          description={describe(environment)}
        >
          <Button
            size="small"
            disabled={open.isBusy && openingId !== environment.id}
            isBusy={open.isBusy && openingId === environment.id}
            onClick={() => open.run(environment)}
          >
            打开
          </Button>
          <Button size="small" kind="quiet" disabled={open.isBusy} onClick={() => setEdited(environment)}>
            编辑
          </Button>
          {environment.id !== list.homeId && (
            <AskingFirst
              title="删除环境"
              description={`删除「${environment.name}」？只会移除桌面上的环境配置；已配对的设备授权与远端 Core 保持不动。`}
              confirmLabel="删除"
              tone="danger"
              failure="环境没能删除"
              action={async () => {
                // The request answers with the list as it is after the deletion, which saves a
                // reload. The environment with homeId never gets here, since its row has no delete
                // button.
                show(await desktopAPI.deleteEnvironment(environment.id));
                toast.success("环境已删除");
              }}
            >
              {(ask) => (
                <IconButton
                  label={`删除环境 ${environment.name}`}
                  icon={<Trash2 />}
                  tone="danger"
                  disabled={open.isBusy}
                  onClick={ask}
                />
              )}
            </AskingFirst>
          )}
        </SettingRow>
      ))}
      {edited && (
        <EnvironmentForm
          initial={edited === "new" ? undefined : edited}
          hasSsh={list?.canDeploy === true}
          onClose={() => setEdited(null)}
          onSaved={() => {
            // Closing unmounts the form before the fresh list arrives.
            setEdited(null);
            reload();
          }}
        />
      )}
    </SettingGroup>
  );
}

/**
 * For an SSH environment with lifecycle "app", two folders, one variable and the host "build" this
 * gives "SSH 主机 · 随桌面退出 · 2 个文件夹 · 1 个变量 · build".
 */
function describe({ kind, lifecycle, folders, envVars, sshHost }: ExecutionEnvironment): string {
  // A local environment ends with the desktop whatever its lifecycle says; the other kinds do so
  // only with "app".
  const endsWithUs = kind === "local" || lifecycle === "app";
  return [
    kindLabels[kind],
    endsWithUs ? "随桌面退出" : "常驻",
    `${folders.length} 个文件夹`,
    `${Object.keys(envVars).length} 个变量`,
    ...(kind === "ssh" && sshHost ? [sshHost] : []),
  ].join(" · ");
}

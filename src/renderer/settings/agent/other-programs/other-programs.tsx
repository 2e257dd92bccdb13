/*
 * Manages which programs may hand tasks to the agent: switching the service on, adding programs,
 * granting them write access and revoking them. useHostData holds the one copy of the service
 * state. Each change goes to desktopAPI, which answers with a whole new state, and `show` puts
 * that in place of the old one, so the rows need no state of their own. The list and the two
 * header buttons appear only while the service is enabled.
 */
import type { TaskClient, TaskServiceState } from "@riziro/shared/messages";
import { Plus, Terminal, Unplug } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { useHostData } from "../../../lib/use-host-data";
import { AskingFirst } from "../../../ui/asking-first";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { SkeletonRows } from "../../../ui/skeleton";
import { StatusNotice } from "../../../ui/status-notice";
import { Switch } from "../../../ui/switch";
import { AddProgramDialog } from "./add-program-dialog";
import { ExampleCall } from "./example-call";
import { Dialog } from "../../../ui/dialog";

/** Which programs of this machine may hand tasks to the agent. */
export function OtherPrograms() {
  // A value, once there, is shown in preference to a failure; the notice with its retry appears
  // only when there is nothing to show, and skeleton rows before either has arrived.
  const { value, failure, isLoading, reload, show } = useHostData("其他程序", desktopAPI.getTaskServiceState);
  // One value for both dialogs, so they can't be open together.
  const [opened, setOpened] = useState<"add" | "example" | null>(null);
  // While this runs, the switch shows the opposite of the stored value, which is the position the
  // person just chose. If saving fails, the stored value is unchanged and the switch returns to
  // it.
  const toggle = useAction("设置没能保存", async (isEnabled: boolean) =>
    show(await desktopAPI.setTaskServiceEnabled(isEnabled)),
  );
  // Compared with true because `value` is undefined or null until the state has been read.
  const isOn = value?.isEnabled === true;
  return (
    <SettingGroup
      title="其他程序"
      description="这台电脑上的其他程序可以把任务交给 Agent。每个任务是一个新会话，只能读取工作区，除非你允许那个程序修改文件。"
      actions={
        isOn && (
          <>
            <Button icon={<Terminal />} onClick={() => setOpened("example")}>
              调用示例
            </Button>
            <Button icon={<Plus />} onClick={() => setOpened("add")}>
              添加程序
            </Button>
          </>
        )
      }
    >
      {value ? (
        <>
          <SettingRow label="接收其他程序的任务" description={describe(value)}>
            <Switch
              checked={toggle.isBusy ? !isOn : isOn}
              disabled={value.isForced}
              isBusy={toggle.isBusy}
              onChange={toggle.run}
            />
          </SettingRow>
          {isOn && value.clients.map((client) => <ClientRow key={client.name} client={client} onChange={show} />)}
          <AddProgramDialog isOpen={opened === "add"} state={value} onPaired={show} onClose={() => setOpened(null)} />
          <Dialog isOpen={opened === "example"} size="large" title="调用示例" onClose={() => setOpened(null)}>
            <ExampleCall state={value} />
          </Dialog>
        </>
      ) : failure ? (
        <StatusNotice isLoading={isLoading} message={failure} onRetry={reload} />
      ) : (
        <SkeletonRows count={1} />
      )}
    </SettingGroup>
  );
}

/**
 * The order matters: a failure is told first, even when the service is enabled, and the address is
 * looked at only once it is known to be on.
 */
function describe({ isEnabled, isForced, address, failure }: TaskServiceState) {
  if (failure) return <span className="text-danger">服务没能启动：{failure}</span>;
  if (!isEnabled) return "关闭时，其他程序连不上 Riziro。";
  // Enabled without an address means that it is still starting. If it is forced as well, both
  // parts appear: 正在启动, followed by the note on the environment variable.
  return `${address ? `其他程序可以连接 http://${address}` : "正在启动"}${isForced ? "；由环境变量 RIZIRO_AGENT_FABRIC 启用" : ""}`;
}

/**
 * The name serves as the React key and as the identifier in both calls below, so it has to be
 * unique among the clients.
 */
function ClientRow({ client, onChange }: { client: TaskClient; onChange(state: TaskServiceState): void }) {
  const { name, pairedAt, mayWrite } = client;
  // Works like the main switch: the new position is shown during the call, and the answer replaces
  // the whole state, not just this client.
  const letWrite = useAction("设置没能保存", async (next: boolean) =>
    onChange(await desktopAPI.letTaskClientWrite(name, next)),
  );
  // Follows the stored right, so during a change the text still describes what applies until the
  // answer arrives.
  const rights = mayWrite ? "它的任务可以修改文件，以“自动审批”运行" : "它的任务只能读取";
  return (
    <SettingRow label={name} description={`${new Date(pairedAt).toLocaleDateString("zh-CN")} 添加 · ${rights}`}>
      <span className="flex items-center gap-2 text-caption text-muted-foreground">
        允许修改文件
        <Switch
          aria-label={`允许「${name}」修改文件`}
          checked={letWrite.isBusy ? !mayWrite : mayWrite}
          isBusy={letWrite.isBusy}
          onChange={letWrite.run}
        />
      </span>
      <AskingFirst
        title={`撤销「${name}」？`}
        description="它的令牌立即失效，没有完成的任务会被取消。已有的会话保留。"
        confirmLabel="撤销"
        tone="danger"
        failure="没能撤销"
        action={async () => onChange(await desktopAPI.revokeTaskClient(name))}
      >
        {(ask) => <IconButton label={`撤销「${name}」`} tooltip="撤销" tone="danger" icon={<Unplug />} onClick={ask} />}
      </AskingFirst>
    </SettingRow>
  );
}

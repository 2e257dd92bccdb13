/*
 * Shows one remote Core as a settings group with its actions, a row for each address and a switch
 * for lending this computer's browser and clipboard. Switching, removing and lending go straight
 * to desktopAPI, while adding or editing an address and renaming are handed up through onEdit,
 * which opens the form in the panel. The Core's data is not copied into local state, so what is
 * shown follows the core prop; a row keeps just the result of its latest test.
 */
import type { CoreTargetEndpoint, RemoteCoreTarget } from "@riziro/shared";
import { MoreHorizontal } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { useTurn } from "../../../state/core-target/leave-target";
import { AskingFirst } from "../../../ui/asking-first";
import { Badge } from "../../../ui/badge";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { Menu, MenuItem } from "../../../ui/menu";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { Switch } from "../../../ui/switch";
import type { CoreFormMode } from "./core-form";

interface SavedCoreProps {
  core: RemoteCoreTarget;
  isCurrent: boolean;
  /**
   * The mode carries the whole target, since the form reads its name and addresses from there.
   */
  onEdit(mode: CoreFormMode): void;
}

/** One Core, with the addresses under which it can be reached. */
export function SavedCore({ core, isCurrent, onEdit }: SavedCoreProps) {
  const { id, name, endpoints, expiresAt } = core;
  // Changes the Core this window works with, so it takes useTurn where the other calls here take
  // useAction.
  const use = useTurn("没能切换", () => desktopAPI.selectCoreTarget(id));
  // The switch is drawn from core.lendsDesktop and not from a local copy, so it moves once the
  // prop carries the new value.
  const lend = useAction("没能更改", (lendsDesktop: boolean) => desktopAPI.updateCoreTarget(id, { lendsDesktop }));
  // Missing parts are undefined or empty and get filtered out before joining. A Core that is in
  // use and connected, without version or expiry, reads just "正在使用".
  const details = [
    isCurrent ? (core.status === "connected" ? "正在使用" : "正在使用，但连不上") : undefined,
    core.version && `版本 ${core.version}`,
    expiresAt && `授权到 ${new Date(expiresAt).toLocaleString()}`,
  ];
  return (
    <SettingGroup
      title={name}
      description={details.filter(Boolean).join(" · ")}
      actions={
        <>
          {!isCurrent && (
            <Button size="small" isBusy={use.isBusy} onClick={use.run}>
              切换到它
            </Button>
          )}
          <Button size="small" kind="quiet" onClick={() => onEdit({ kind: "endpoint", target: core })}>
            添加线路
          </Button>
          <Button size="small" kind="quiet" onClick={() => onEdit({ kind: "name", target: core })}>
            重命名
          </Button>
          <AskingFirst
            title={`移除「${name}」？`}
            description="只移除这台电脑上保存的连接。那台设备上的会话和文件不受影响。"
            confirmLabel="移除连接"
            tone="danger"
            failure="连接没能移除"
            action={async () => void (await desktopAPI.removeCoreTarget(id))}
          >
            {(ask) => (
              <Button
                size="small"
                kind="quiet"
                tone="danger"
                onClick={() => (isCurrent ? toast.info("请先切回本机，再移除此连接") : ask())}
              >
                移除
              </Button>
            )}
          </AskingFirst>
        </>
      }
    >
      {endpoints.map((endpoint) => (
        <Endpoint key={endpoint.id} core={core} endpoint={endpoint} onEdit={onEdit} />
      ))}
      <SettingRow
        label="允许使用这台电脑的浏览器和剪贴板"
        description={
          core.lendsDesktop === undefined
            ? "那里的 Agent 第一次需要时会问你"
            : "那里的 Agent 也能使用浏览器里已登录的网站"
        }
      >
        <Switch checked={core.lendsDesktop === true} disabled={lend.isBusy} onChange={lend.run} />
      </SettingRow>
    </SettingGroup>
  );
}

/**
 * Takes the types from SavedCoreProps, so that both components keep passing the same callback and
 * Core.
 */
interface EndpointProps extends Pick<SavedCoreProps, "core" | "onEdit"> {
  endpoint: CoreTargetEndpoint;
}

/**
 * One address of the Core with its test and its menu. Endpoint calls need the Core's id as well as
 * the address's own. The item for removal appears only while there is more than one address, so
 * the last one cannot be taken away here and the Core has to be removed instead.
 */
function Endpoint({ core, endpoint, onEdit }: EndpointProps) {
  const { id, baseUrl } = endpoint;
  // An address that an environment has opened carries the id of that environment.
  const label = endpoint.label.startsWith("ssh:") ? "SSH 通道" : endpoint.label;
  // Holds the success text alone; null means not tested yet, test running or last test failed.
  const [result, setResult] = useState<string | null>(null);
  // The old result is cleared before the call. Otherwise a failed test would leave the earlier
  // latency standing beside the address as if it still held.
  const test = useAction("线路不通", async () => {
    setResult(null);
    const { latencyMs } = await desktopAPI.testCoreEndpoint(core.id, id);
    setResult(`可以连接，${latencyMs} ms`);
  });
  // Makes this the preferred address of the Core, which is separate from switching the window to
  // that Core.
  const choose = useAction("没能换用这条线路", async () => {
    await desktopAPI.selectCoreEndpoint(core.id, id);
    toast.success(`「${core.name}」已换用${label}`);
  });
  const remove = useAction("线路没能移除", () => desktopAPI.removeCoreEndpoint(core.id, id));
  // With a single address the badge is left out, as there is nothing to prefer it to.
  const isSelected = id === core.selectedEndpointId;
  return (
    <SettingRow
      label={
        <span className="flex items-center gap-2">
          {label}
          {isSelected && core.endpoints.length > 1 && <Badge>首选</Badge>}
        </span>
      }
      description={result ? `${baseUrl} · ${result}` : baseUrl}
    >
      <Button size="small" isBusy={test.isBusy} onClick={test.run}>
        测试
      </Button>
      <Menu
        align="end"
        trigger={<IconButton label={`「${label}」的更多操作`} isBusy={choose.isBusy} icon={<MoreHorizontal />} />}
      >
        {!isSelected && <MenuItem onSelect={choose.run}>设为首选</MenuItem>}
        <MenuItem onSelect={() => onEdit({ kind: "endpoint", target: core, endpointId: id })}>编辑…</MenuItem>
        {core.endpoints.length > 1 && (
          <MenuItem tone="danger" onSelect={remove.run}>
            移除
          </MenuItem>
        )}
      </Menu>
    </SettingRow>
  );
}

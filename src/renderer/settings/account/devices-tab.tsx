/*
 * Lists the devices of the account and signs one out after a confirmation. A read fills the list,
 * a button in a row picks the device to ask about, and confirming revokes it and takes its row out
 * without another read. The same error text appears in two ways: in place of the list with a retry
 * when there is none, or above the list when there is one.
 */
import type { TeamDevice } from "@riziro/shared/messages";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { Button } from "../../ui/button";
import { Confirmation } from "../../ui/confirmation";
import { Notice } from "../../ui/notice";
import { SettingGroup } from "../../ui/setting-group";
import { StatusNotice } from "../../ui/status-notice";
import { Tooltip } from "../../ui/tooltip";
import { DeviceRow } from "./device-row";

interface Shown {
  devices: TeamDevice[];
  currentDeviceId: string;
}

/** Where the account is signed in. A machine that is not used any more can make room for another. */
export function DevicesTab() {
  const [shown, setShown] = useState<Shown | null>(null);
  const [error, setError] = useState<string | null>(null);
  // The device the confirmation is about; any value opens the dialog.
  const [asked, setAsked] = useState<TeamDevice | null>(null);
  // The id being revoked. While it is set, the other rows are disabled and the confirmation cannot
  // be cancelled.
  const [leaving, setLeaving] = useState<string | null>(null);
  // Its value is not shown anywhere; raising it makes the effect below run again.
  const [reads, setReads] = useState(0);

  useEffect(() => {
    // Belongs to one run of the effect, so an answer from before a refresh or after unmounting is
    // dropped and cannot overwrite a newer one.
    let isGone = false;
    void desktopAPI.auth
      .listDevices()
      .catch(() => ({ ok: false as const, error: "" }))
      .then((answer) => {
        if (isGone) return;
        if (answer.ok) setShown(answer);
        else setError(answer.error || "加载失败");
      });
    return () => void (isGone = true);
  }, [reads]);

  function read(): void {
    setShown(null);
    setError(null);
    setReads((count) => count + 1);
  }

  async function revoke({ id }: TeamDevice): Promise<void> {
    setLeaving(id);
    setError(null);
    // A rejected call takes the shape of a refusal, so both end in one branch, and the empty text
    // falls back to the general message.
    const answer = await desktopAPI.auth.revokeDevice(id).catch(() => ({ ok: false as const, error: "" }));
    if (answer.ok) {
      // A refresh may have cleared the list meanwhile; then null stays null and the new read fills
      // it.
      setShown((list) => list && { ...list, devices: list.devices.filter((device) => device.id !== id) });
    } else setError(answer.error || "登出失败");
    // Closes on failure as well, which leaves the error above the list in view.
    setAsked(null);
    setLeaving(null);
  }

  return (
    <SettingGroup
      title="登录设备"
      description="管理此账号已登录的设备。达到设备上限时，可在这里登出不再使用的设备以腾出名额。"
      actions={shown && <Button onClick={read}>刷新</Button>}
    >
      {error && shown && (
        <div className="p-3">
          <Notice tone="danger">{error}</Notice>
        </div>
      )}
      {!shown ? (
        error ? (
          <StatusNotice message={error} onRetry={read} />
        ) : (
          <StatusNotice isLoading message="加载中..." />
        )
      ) : shown.devices.length === 0 ? (
        <p className="px-4 py-3 text-control text-muted-foreground">暂无登录设备</p>
      ) : (
        shown.devices.map((device) => {
          // This machine is recognised by deviceId, whereas rows, busy state and revoking go by
          // id. The two must not be swapped.
          const isThisOne = device.deviceId === shown.currentDeviceId;
          return (
            <DeviceRow key={device.id} device={device} isThisOne={isThisOne}>
              <Tooltip text={isThisOne ? "当前设备请使用「退出登录」" : "登出该设备"}>
                <span className="flex">
                  <Button
                    aria-label={`登出 ${device.deviceName}`}
                    disabled={isThisOne || (leaving !== null && leaving !== device.id)}
                    isBusy={leaving === device.id}
                    onClick={() => setAsked(device)}
                  >
                    登出
                  </Button>
                </span>
              </Tooltip>
            </DeviceRow>
          );
        })
      )}
      <Confirmation
        isOpen={asked !== null}
        title="登出此设备？"
        description={`「${asked?.deviceName}」上的登录会话将被撤销，需要重新登录才能使用账户服务。`}
        confirmLabel={leaving === null ? "确认登出" : "处理中…"}
        tone="danger"
        isBusy={leaving !== null}
        onConfirm={() => asked && void revoke(asked)}
        onCancel={() => leaving === null && setAsked(null)}
      />
    </SettingGroup>
  );
}

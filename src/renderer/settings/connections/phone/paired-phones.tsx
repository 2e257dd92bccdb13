/*
 * Lists the phones that are paired and lets the person revoke one after a confirmation. The list,
 * its error and the revoke call come from the usePairing hook through props; the phone being asked
 * about, the last failure and that phone's unfinished tasks are kept here. Pressing revoke in a
 * row runs choose, which opens the dialog, and the dialog's buttons run confirm with or without
 * stopping the tasks.
 */
import type { PhoneWork, RemoteBinding } from "@riziro/shared/messages";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { Button } from "../../../ui/button";
import { Confirmation } from "../../../ui/confirmation";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { StatusNotice } from "../../../ui/status-notice";
import type { usePairing } from "./use-pairing";

/**
 * Picked from the hook's return type, so a change to one of these members there shows up here as a
 * type error.
 */
type PairedPhonesProps = Pick<
  ReturnType<typeof usePairing>,
  "phones" | "phonesError" | "isBusy" | "readPhones" | "revoke"
>;

export function PairedPhones({ phones, phonesError, isBusy, readPhones, revoke }: PairedPhonesProps) {
  // Also tells whether the dialog is open: null means closed.
  const [chosen, setChosen] = useState<RemoteBinding | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [work, setWork] = useState<readonly PhoneWork[]>([]);
  // Clears the failure and tasks of the phone chosen before, so they don't appear under the new
  // name. The dialog opens without waiting for the tasks; they are extra information, and a failed
  // read is logged and leaves revoking possible.
  function choose(phone: RemoteBinding): void {
    setError(null);
    setWork([]);
    setChosen(phone);
    desktopAPI
      .getPhoneWork(phone.id)
      .then(setWork, (cause: unknown) => console.error("[移动模式] 读取手机发起的任务失败:", cause));
  }
  // The main button leaves stopsWork false and the alternative one, shown when there are tasks,
  // passes true. The result of revoke is a failure text or null: a text keeps the phone chosen, so
  // the dialog stays open with the message and the person can try again.
  async function confirm(stopsWork = false): Promise<void> {
    if (!chosen) return;
    setError(null);
    const failure = await revoke(chosen, stopsWork);
    setError(failure);
    if (!failure) setChosen(null);
  }
  return (
    <SettingGroup title={phones ? `已配对设备 · ${phones.length}` : "已配对设备"}>
      {phonesError && (
        <StatusNotice message={phonesError} retryLabel="重新读取设备" isLoading={false} onRetry={readPhones} />
      )}
      {!phones ? (
        !phonesError && <StatusNotice isLoading message="正在读取配对设备…" />
      ) : phones.length === 0 ? (
        <div className="px-4 py-3 text-control text-muted-foreground">
          <p>暂无配对设备</p>
          <p className="text-caption">
            扫码后连不上？请确认手机和电脑在同一个 Wi-Fi；电脑询问是否允许 Riziro 访问网络时，选“允许”。
          </p>
        </div>
      ) : (
        phones.map((phone) => (
          <SettingRow
            key={phone.id}
            label={phone.name}
            description={`配对于 ${new Date(phone.createdAt).toLocaleDateString()}`}
          >
            <Button aria-label={`撤销 ${phone.name} 的配对`} disabled={isBusy} onClick={() => choose(phone)}>
              撤销
            </Button>
          </SettingRow>
        ))
      )}
      <Confirmation
        isOpen={chosen !== null}
        title="撤销设备配对？"
        description={
          <>
            <p>「{chosen?.name}」的连接凭据将失效。再次连接需要重新扫码配对。</p>
            {work.length > 0 && (
              <p className="mt-2">它让 Agent 做的事还在进行：{work.map(({ title }) => `「${title}」`).join("")}</p>
            )}
          </>
        }
        failure={error}
        confirmLabel={isBusy ? "正在撤销…" : "撤销配对"}
        alternative={
          work.length > 0 && (
            <Button tone="danger" disabled={isBusy} onClick={() => void confirm(true)}>
              撤销并停止这些任务
            </Button>
          )
        }
        tone="danger"
        isBusy={isBusy}
        onConfirm={() => void confirm()}
        onCancel={() => setChosen(null)}
      />
    </SettingGroup>
  );
}

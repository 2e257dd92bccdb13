/*
 * Lists the paired phones and revokes one after a confirmation. The list, its error and the busy
 * flag belong to the pairing hook and come in as props. Kept here are only the phone chosen for
 * revoking, which also opens the dialog, and the text of a failed attempt.
 */
import type { RemoteBinding } from "@riziro/shared/messages";
import { useState } from "react";
import { Button } from "../../../ui/button";
import { Confirmation } from "../../../ui/confirmation";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { StatusNotice } from "../../../ui/status-notice";
import type { usePairing } from "./use-pairing";

/**
 * Derived from the hook, so that a change to what it returns shows up here as a type error instead
 * of drifting apart.
 */
type PairedPhonesProps = Pick<
  ReturnType<typeof usePairing>,
  "phones" | "phonesError" | "isBusy" | "readPhones" | "revoke"
>;

/**
 * Missing phones mean that they have not been read, an empty list that none is paired. An error
 * stands above the list and does not replace it, so phones read earlier stay visible.
 */
export function PairedPhones({ phones, phonesError, isBusy, readPhones, revoke }: PairedPhonesProps) {
  const [chosen, setChosen] = useState<RemoteBinding | null>(null);
  const [error, setError] = useState<string | null>(null);
  async function confirm(): Promise<void> {
    if (!chosen) return;
    setError(null);
    // Failure comes back as a text. Only a falsy answer closes the dialog; otherwise it stays open
    // with the reason, and the same phone can be tried again.
    const failure = await revoke(chosen);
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
            <Button
              aria-label={`撤销 ${phone.name} 的配对`}
              disabled={isBusy}
              onClick={() => {
                // Cancelling clears only the chosen phone, so the failure of an earlier attempt
                // has to go before the dialog opens for this one.
                setError(null);
                setChosen(phone);
              }}
            >
              撤销
            </Button>
          </SettingRow>
        ))
      )}
      <Confirmation
        isOpen={chosen !== null}
        title="撤销设备配对？"
        description={`「${chosen?.name}」的连接凭据将失效。再次连接需要重新扫码配对。`}
        failure={error}
        confirmLabel={isBusy ? "正在撤销…" : "撤销配对"}
        tone="danger"
        isBusy={isBusy}
        onConfirm={() => void confirm()}
        onCancel={() => setChosen(null)}
      />
    </SettingGroup>
  );
}

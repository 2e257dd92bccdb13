/*
 * Lets the person change the port of the phone service or go back to the default one. What is
 * typed lives in a draft, and without a draft the field follows the port in the service status.
 * Both buttons go through act, and both end in taken, which drops the draft and chooses the
 * message.
 */
import type { RemoteServiceStatus } from "@riziro/shared/messages";
import { isOpenPort, PORT_RULE } from "@riziro/shared/phone";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { readTypedNumber } from "../../../lib/typed-number";
import { toast } from "../../../lib/toast";
import { Button } from "../../../ui/button";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { TextField } from "../../../ui/text-field";
import type { PhoneService } from "./use-phone-service";

export function PortForm({ phones: { service, busy, act } }: { phones: PhoneService }) {
  const [draft, setDraft] = useState<string>();
  // Falls through on undefined but not on an empty string, so the field can be cleared while
  // typing without the old port jumping back in.
  const shown = draft ?? String(service?.port ?? "");

  /** A restart that failed leaves the service stopped, and that is no failure of the saving. */
  function taken(
    after: RemoteServiceStatus,
    before: RemoteServiceStatus | null,
    texts: { done: string; held: string },
  ) {
    // From here on the field shows the port that the service reports. A failed save doesn't come
    // this way, so its draft survives for another try.
    setDraft(undefined);
    if (before?.running && !after.running) toast.warning(texts.held);
    else toast.success(texts.done);
  }
  function save(): void {
    const port = readTypedNumber(shown);
    // Stops here with the rule as the message, so an invalid port never reaches the host and the
    // draft stays as typed.
    if (!isOpenPort(port)) return void toast.error(PORT_RULE);
    act({
      name: "保存端口",
      failure: "保存端口失败",
      inline: "保存端口失败，端口草稿已保留。请重试保存。",
      call: () => desktopAPI.setKelvoModePort(port),
      done: (after, before) =>
        taken(after, before, {
          done: `端口已更新为 ${after.port}`,
          held: `端口 ${port} 可能被占用，服务重启失败，请换一个端口`,
        }),
    });
  }
  const reset = () =>
    act({
      name: "恢复默认端口",
      failure: "恢复默认端口失败",
      inline: "恢复默认端口失败，当前端口与草稿已保留。请重试。",
      // 0 asks for the default port; the actual number is known afterwards from after.port.
      call: () => desktopAPI.setKelvoModePort(0),
      done: (after, before) =>
        taken(after, before, {
          done: `已恢复默认端口 ${after.port}`,
          held: `端口 ${after.port} 可能被占用，服务重启失败`,
        }),
    });
  return (
    <SettingGroup title="端口">
      <SettingRow label="服务端口" description="只有提示端口被占用时才需要更改。更改后请在手机上重新扫码。">
        <div className="[--field-width:96px]">
          <TextField inputMode="numeric" value={shown} onChange={setDraft} />
        </div>
        <Button isBusy={busy === "保存端口"} onClick={save}>
          保存
        </Button>
        <Button kind="quiet" isBusy={busy === "恢复默认端口"} onClick={reset}>
          恢复默认
        </Button>
      </SettingRow>
    </SettingGroup>
  );
}

/*
 * Edits the public host and port under which this computer can be reached through a router. What
 * is typed is kept as a draft laid over the stored endpoint, and both saving and clearing go
 * through act of the phone service with a name, texts for failure, the call and what follows
 * success. The form depends on that service for the busy state too, and drops its drafts only once
 * a call has succeeded.
 */
import { isPublicPort, PUBLIC_PORT_RULE } from "@riziro/shared/phone";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { readTypedNumber } from "../../../lib/typed-number";
import { toast } from "../../../lib/toast";
import { Button } from "../../../ui/button";
import { Notice } from "../../../ui/notice";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { TextField } from "../../../ui/text-field";
import type { PhoneService } from "./use-phone-service";

/** For people whose router leads to this computer. */
export function AddressForm({ phones: { service, busy, act } }: { phones: PhoneService }) {
  // An absent field has not been touched and shows the stored value. An empty string is a field
  // somebody has emptied, and it stays empty because ?? passes over undefined and null only.
  const [drafts, setDrafts] = useState<{ host?: string; port?: string }>({});
  const stored = service?.publicEndpoint;
  const host = drafts.host ?? stored?.host ?? "";
  const port = drafts.port ?? (stored ? String(stored.port) : "");

  // Both checks come before act, so an empty host or an unusable port ends in a message without a
  // call. The port check also narrows the number for the call below.
  function save(): void {
    if (!host.trim()) return void toast.error("请填写公网 IP 或域名");
    const number = readTypedNumber(port);
    if (!isPublicPort(number)) return void toast.error(PUBLIC_PORT_RULE);
    // The name is also what the button compares with busy, so the two strings have to be changed
    // together.
    act({
      name: "保存公网地址",
      failure: "保存公网地址失败",
      inline: "保存公网地址失败，草稿已保留。请重试保存。",
      call: () => desktopAPI.setKelvoPublicEndpoint({ host: host.trim(), port: number }),
      // With the drafts gone, the fields follow the stored endpoint again. A failed save does not
      // come here and keeps what was typed.
      done() {
        setDrafts({});
        toast.success("公网地址已保存，刷新二维码即带上该地址");
      },
    });
  }
  const clear = () =>
    act({
      name: "清除公网地址",
      failure: "清除公网地址失败",
      inline: "清除公网地址失败。请重试。",
      // Null stands for no public endpoint.
      call: () => desktopAPI.setKelvoPublicEndpoint(null),
      // Drafts go as well, or a half-typed host would remain in the field after clearing.
      done() {
        setDrafts({});
        toast.success("已清除公网地址，二维码只带局域网地址");
      },
    });
  return (
    <SettingGroup
      title="通过家里的路由器"
      description="适合宽带有公网 IP、并且会设置路由器的人。不确定有没有，就用上面的云服务器。"
    >
      <SettingRow label="公网 IP 或域名">
        <TextField placeholder="203.0.113.7" value={host} onChange={(next) => setDrafts({ ...drafts, host: next })} />
      </SettingRow>
      <SettingRow label="公网端口" description={service && `在路由器上把它转发到这台电脑的 ${service.port} 端口`}>
        <div className="[--field-width:96px]">
          <TextField inputMode="numeric" value={port} onChange={(next) => setDrafts({ ...drafts, port: next })} />
        </div>
        <Button isBusy={busy === "保存公网地址"} onClick={save}>
          保存
        </Button>
        {stored && (
          <Button kind="quiet" isBusy={busy === "清除公网地址"} onClick={clear}>
            清除
          </Button>
        )}
      </SettingRow>
      {service?.publicProblem && (
        <div className="p-3">
          <Notice tone="warning">{service.publicProblem}</Notice>
        </div>
      )}
    </SettingGroup>
  );
}

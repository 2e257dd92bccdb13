/*
 * Holds the advanced settings of the tunnel: encryption, ports, token, program version, keys and
 * the log. It has no state of its own; values come from the tunnel object that TunnelPanel passes
 * in, and edits go back through its change. Plain actions run through act, choosing a version runs
 * prepare, and the two key replacements call perform after a confirmation. The same isBusy holds
 * back the actions that would get in each other's way.
 */
import { AskingFirst } from "../../../../ui/asking-first";
import { Button } from "../../../../ui/button";
import { NumberField } from "../../../../ui/number-field";
import { SegmentedChoice } from "../../../../ui/segmented-choice";
import { SecretInput } from "../../../../ui/secret-input";
import { Select } from "../../../../ui/select";
import { SettingRow } from "../../../../ui/setting-row";
import { TextField } from "../../../../ui/text-field";
import type { Tunnel } from "./use-tunnel";

/**
 * Spread into both port fields, so they accept the same range, from 1024 up to the highest TCP
 * port.
 */
const ports = { least: 1024, most: 65_535, unit: "" };

/** What nobody needs as long as all goes well. */
export function TunnelDetails({ tunnel, isServiceRunning }: { tunnel: Tunnel; isServiceRunning: boolean }) {
  const { status, settings, isBusy, isReady, perform, act, prepare, change } = tunnel;
  // The defaults cover a status that has not arrived: no versions, no log.
  const { installedVersion = null, previousVersion = null, availableVersions = [], log = [] } = status ?? {};
  // Adds the chosen version in case the list lacks it, since the select could not show it
  // otherwise. With 2.1 and 2.0 available and 1.9 chosen there are three options; with 2.0 chosen
  // there are two, as the Set drops the duplicate. An empty choice, which stands for the latest
  // version, is filtered out.
  const versions = [...new Set([...availableVersions, settings.serverVersion])].filter(Boolean);
  // An unset mode counts as "pinned", here as in the choice below.
  const isOfServer = settings.publicMode === "system";
  // Picking a version starts prepare at once with that version, unlike the other fields, which
  // wait for the person to press the button. That is why the select needs a server address. Going
  // back is offered when the previous version differs from the installed one, and the check for
  // new versions disappears once there are some to choose from. Regenerating the server's key
  // looks at the address in status.config, not at the one being typed. Of the log, the last 20
  // lines are shown.
  return (
    <div className="-mx-4 divide-y divide-border border-t border-border">
      <SettingRow
        label="加密方式"
        description={isOfServer ? "服务器有域名，由它的证书加密" : "由这台电脑加密，服务器也看不到内容；不需要域名"}
      >
        <SegmentedChoice
          options={[
            { value: "pinned", label: "没有域名" },
            { value: "system", label: "有域名" },
          ]}
          value={settings.publicMode ?? "pinned"}
          onChange={(publicMode) => change({ publicMode })}
        />
      </SettingRow>
      {isOfServer && (
        <SettingRow label="公网 WSS 地址">
          <TextField
            placeholder="wss://phone.example.com/ws"
            value={settings.publicUrl ?? ""}
            onChange={(publicUrl) => change({ publicUrl })}
          />
        </SettingRow>
      )}
      <SettingRow label="手机端口" description="手机在服务器上使用的端口。改动后请重新「准备」。">
        <NumberField {...ports} value={settings.remotePort} onChange={(remotePort) => change({ remotePort })} />
      </SettingRow>
      <SettingRow label="控制端口" description="这台电脑在服务器上使用的端口。改动后请重新「准备」。">
        <NumberField {...ports} value={settings.serverPort} onChange={(serverPort) => change({ serverPort })} />
      </SettingRow>
      <div className="px-4 py-3">
        <SecretInput
          label="FRP Token"
          description="服务器上已有 frps 和它自己的 Token 时才填。改动后请重新「准备」。"
          placeholder={status?.tokenConfigured ? "已设置，留空则不变" : "留空则自动生成"}
          value={settings.authToken}
          onChange={(authToken) => change({ authToken })}
        />
      </div>
      <SettingRow label="程序版本" description="电脑和服务器的版本必须相同，换版本后要重新运行部署指令。">
        {previousVersion && previousVersion !== installedVersion && (
          <Button kind="quiet" disabled={isBusy} onClick={() => act.run("rollback")}>
            恢复 {previousVersion}
          </Button>
        )}
        {availableVersions.length === 0 && (
          <Button kind="quiet" disabled={isBusy} onClick={() => act.run("check")}>
            检查新版本
          </Button>
        )}
        <Select
          options={versions.map((version) => ({ value: version, label: version }))}
          value={settings.serverVersion || null}
          placeholder="最新版本"
          isBusy={isBusy}
          disabled={!settings.serverAddr.trim()}
          onChange={(serverVersion) => prepare.run({ serverVersion })}
        />
      </SettingRow>
      {!isOfServer && (
        <SettingRow label="手机识别这台电脑的密钥" description="提示它过期时，点「准备」就能续期；怀疑泄露时才更换。">
          <AskingFirst
            title="更换手机识别的密钥？"
            description="手机要重新扫码，才能再从外面连接。"
            confirmLabel="更换密钥"
            tone="danger"
            failure="没能更换密钥"
            action={() => perform("rotate-tls")}
          >
            {(ask) => (
              <Button disabled={!isReady || !isServiceRunning || isBusy} onClick={ask}>
                更换密钥
              </Button>
            )}
          </AskingFirst>
        </SettingRow>
      )}
      <SettingRow label="服务器密钥" description="怀疑部署指令泄露，或提示它损坏、过期时更换。">
        <AskingFirst
          title="重新生成服务器密钥？"
          description="连接会断开，直到你在服务器上再次运行新的部署指令。"
          confirmLabel="重新生成"
          tone="danger"
          failure="没能重新生成密钥"
          action={() => perform("regenerate")}
        >
          {(ask) => (
            <Button disabled={!status?.config?.serverAddr || isBusy} onClick={ask}>
              重新生成
            </Button>
          )}
        </AskingFirst>
      </SettingRow>
      {log.length > 0 && (
        <pre className="max-h-32 overflow-y-auto px-4 py-3 text-caption text-muted-foreground select-text">
          {log.slice(-20).join("\n")}
        </pre>
      )}
    </div>
  );
}

/*
 * Shows the Core on this computer and, where sharing is possible, the switch for it, the
 * invitation and the devices that were let in. SharingPanel loads the sharing state and passes its
 * show function down; the calls that change sharing or remove a device return the new state, which
 * goes to show instead of a second load. Invitation keeps its duration and latest invitation to
 * itself, and InvitationText counts down to the expiry.
 */
import type { CoreSharing } from "@riziro/shared/core";
import { useAtomValue } from "jotai";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { useHostData } from "../../../lib/use-host-data";
import { coreTargetStateAtom } from "../../../state/core-target/core-target-atoms";
import { AskingFirst } from "../../../ui/asking-first";
import { Button } from "../../../ui/button";
import { CopyButton } from "../../../ui/copy-button";
import { SegmentedChoice } from "../../../ui/segmented-choice";
import { Select } from "../../../ui/select";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { StatusNotice } from "../../../ui/status-notice";
import { Switch } from "../../../ui/switch";
import { TextField } from "../../../ui/text-field";
import { CoreHere } from "./core-here";
import { remainingText, secondsOf, units } from "./duration";

/**
 * Seconds as strings, in the manner of the unit values. Each must be a multiple of some unit, or
 * picking it would fail below.
 */
const usual = [
  { value: "3600", label: "1小时" },
  { value: "86400", label: "1天" },
  { value: "604800", label: "7天" },
];

/** This computer's own Core, and whom it lets in. */
export function SharingPanel() {
  const { generation, targets } = useAtomValue(coreTargetStateAtom);
  // A local target alone is not enough: its owner may also be "legacy", where the desktop does the
  // work without a Core.
  const isRunning = targets.some((target) => target.kind === "local" && target.executionOwner === "core");
  const { value: sharing, failure, reload, show } = useHostData("内核共享", desktopAPI.getCoreConnectionState);
  // Another connection may lead to another Core.
  useEffect(reload, [generation, reload]);
  // The switch hands over its new value, and what is shown afterwards is the state that the call
  // returned, not the value asked for.
  const share = useAction("没能更改共享", async (isEnabled: boolean) => {
    show(await desktopAPI.setCoreSharing(isEnabled));
    toast.success(isEnabled ? "已允许其他设备连接。" : "已停止共享，现有邀请已清除。");
  });
  // Most people have no Core running here, and nothing to share.
  if (!sharing?.canStart && !isRunning && !failure) return null;
  // Built once for both returns below, so starting and stopping stay available where sharing is
  // not.
  const core = <CoreHere isRunning={isRunning} />;
  // A failure gets past this line on purpose of the retry: the group then shows the notice even
  // though no sharing state was loaded. While the state is still loading for a running Core, just
  // the start and stop row appears.
  if (!sharing?.isPossible && !failure) return core;
  return (
    <>
      {core}
      <SettingGroup title="共享这台电脑的内核" description="局域网直连；跨网络需先通过 VPN 或隧道互通。">
        {failure && <StatusNotice message={failure} onRetry={reload} />}
        {sharing && (
          <>
            <SettingRow label="允许其他设备连接" description="得到邀请的人可以使用这里的会话、文件和模型">
              <Switch checked={sharing.isEnabled} isBusy={share.isBusy} onChange={share.run} />
            </SettingRow>
            {sharing.isEnabled && <Invitation />}
            <Bindings bindings={sharing.bindings} show={show} />
          </>
        )}
      </SettingGroup>
    </>
  );
}

/**
 * Amount and unit are the source, and the preset is derived from them: typing 24 with hours gives
 * 86,400 seconds and marks the one-day preset. An amount that matches no preset leaves them
 * unmarked.
 */
function Invitation() {
  const [amount, setAmount] = useState("1");
  const [unit, setUnit] = useState<string>("86400");
  // Stays on display when the duration is changed afterwards; a new one replaces it only when it
  // is generated.
  const [invitation, setInvitation] = useState<{ url: string; expiresAt: number } | null>(null);
  // Undefined for unreadable, fractional-second or out-of-range input. That disables the button,
  // marks the field as invalid and shows the alert.
  const seconds = secondsOf(amount, unit);
  const invite = useAction("邀请没能生成", async () => {
    setInvitation(await desktopAPI.createCoreInvitation(seconds, seconds));
    toast.success("邀请已生成。");
  });
  return (
    <>
      <SettingRow
        label="连接授权时长"
        description={seconds ? undefined : <span role="alert">请输入1分钟至30天的时长（精确到秒）。</span>}
      >
        <SegmentedChoice
          aria-label="常用时长"
          options={usual}
          value={usual.find(({ value }) => Number(value) === seconds)?.value ?? null}
          onChange={(next) => {
            // Units run from small to large, so findLast tries days first. 604800 divides by 86400
            // and becomes 7 days; 3600 does not, and becomes 1 hour. The assertion holds because
            // each preset is a multiple of 60.
            const largest = units.findLast(({ value }) => Number(next) % Number(value) === 0)!.value;
            setAmount(String(Number(next) / Number(largest)));
            setUnit(largest);
          }}
        />
        <div className="[--field-width:72px]">
          <TextField
            aria-label="连接授权时长"
            inputMode="decimal"
            aria-invalid={!seconds}
            value={amount}
            onChange={setAmount}
          />
        </div>
        <Select aria-label="时长单位" options={units} value={unit} onChange={setUnit} />
        <Button disabled={!seconds} isBusy={invite.isBusy} onClick={invite.run}>
          {invitation ? "重新生成" : "生成邀请"}
        </Button>
      </SettingRow>
      {invitation && <InvitationText key={invitation.url} {...invitation} />}
    </>
  );
}

/**
 * The parent uses the url as key, so a new invitation mounts this afresh with a current time and
 * its own clock.
 */
function InvitationText({ url, expiresAt }: { url: string; expiresAt: number }) {
  // Date.now is passed as a function, so React calls it for the first render only.
  const [now, setNow] = useState(Date.now);
  // Renders again each second to move the countdown, and the cleanup stops the clock when the
  // invitation is replaced or the panel closes.
  useEffect(() => {
    const clock = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(clock);
  }, []);
  // Past this line the remaining time is above zero. As remainingText rounds up, 400 ms still read
  // as one second and the text never becomes empty.
  if (now >= expiresAt) return <SettingRow label="邀请已过期，请重新生成。" />;
  return (
    <SettingRow label="邀请 Token" description={<span role="timer">邀请剩余 {remainingText(expiresAt - now)}</span>}>
      <TextField
        readOnly
        aria-label="邀请 Token"
        value={url}
        onChange={() => {}}
        onFocus={(event) => event.target.select()}
      />
      <CopyButton text={url} label="复制" copiedLabel="已复制" notice="邀请 Token 已复制" />
    </SettingRow>
  );
}

/**
 * A device without an expiry shows just the day from which it may connect.
 */
function Bindings({ bindings, show }: Pick<CoreSharing, "bindings"> & { show(sharing: CoreSharing): void }) {
  return bindings.map(({ id, name, createdAt, expiresAt }) => (
    <SettingRow
      key={id}
      label={name}
      description={[
        `${new Date(createdAt).toLocaleDateString()} 起可以连接`,
        ...(expiresAt ? [`到 ${new Date(expiresAt).toLocaleString()}`] : []),
      ].join("，")}
    >
      <AskingFirst
        title={`移除「${name}」的授权？`}
        description="它会立刻断开，要有新的邀请才能再次连接。"
        confirmLabel="移除授权"
        tone="danger"
        failure="授权没能移除"
        action={async () => {
          // The answer holds the sharing state after the removal, so the list is redrawn from it
          // without a reload.
          show(await desktopAPI.revokeCoreBinding(id));
          toast.success("设备授权已移除。");
        }}
      >
        {(ask) => <Button onClick={ask}>移除</Button>}
      </AskingFirst>
    </SettingRow>
  ));
}

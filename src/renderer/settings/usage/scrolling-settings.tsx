/*
 * Switches smooth wheel scrolling and, while it is on, shows how recent wheel events were treated.
 * The forced mode and the diagnostics appear only together with the main switch. The diagnostics
 * read samples from shared state, take the frame figures from the first one and turn each sample
 * into a line of text.
 */
import { useAtomValue, useSetAtom } from "jotai";
import { useState } from "react";
import { isMotionReduced } from "../../lib/reduced-motion";
import type { WheelSample } from "../../lib/smooth-wheel";
import { wheelSamplesAtom } from "../../state/smooth-scrolling";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { Switch } from "../../ui/switch";

export function ScrollingSettings() {
  const isOn = useAppSetting("smoothScrollEnabled") === true;
  // Switching smooth scrolling off hides this row but does not reset its value, so a stored true
  // applies to the row again when it comes back.
  const isForced = useAppSetting("smoothScrollForceEnabled") === true;
  const update = useSetAtom(updateAppSettingsAtom);
  return (
    <SettingGroup title="滚动">
      <SettingRow label="滚轮平滑滚动" description="普通鼠标滚轮一格一格地滚动时，让页面平滑地跟上">
        <Switch checked={isOn} onChange={(smoothScrollEnabled) => void update({ smoothScrollEnabled })} />
      </SettingRow>
      {isOn && (
        <>
          <SettingRow label="强制接管" description="触控板和高精度滚轮也由 Riziro 滚动；通常不需要">
            <Switch
              checked={isForced}
              onChange={(smoothScrollForceEnabled) => void update({ smoothScrollForceEnabled })}
            />
          </SettingRow>
          <WheelDiagnostics isForced={isForced} />
        </>
      )}
    </SettingGroup>
  );
}

function WheelDiagnostics({ isForced }: { isForced: boolean }) {
  const samples = useAtomValue(wheelSamplesAtom);
  // The function itself is passed as the initial state, so it is asked once on mount; a later
  // change of the preference does not show until the component mounts anew.
  const [isReduced] = useState(isMotionReduced);
  // Without samples the interval is null, which hides both figures. Dropped frames also stay
  // hidden while their count is 0.
  const { frameMs = null, slowFrames = 0 } = samples[0] ?? {};
  return (
    <div className="flex flex-col gap-1 px-4 py-3 text-caption text-muted-foreground tabular-nums select-text">
      <p>
        监听：已启用（强制接管{isForced ? "开" : "关"}） · 减少动效：{isReduced ? "开（不接管）" : "关"}
        {frameMs !== null && ` · 上段动画帧间隔 ${frameMs.toFixed(1)}ms`}
        {frameMs !== null && slowFrames > 0 && ` · 掉帧 ${slowFrames}`}
      </p>
      {samples.length === 0 ? (
        <p>把鼠标移到消息区滚一下，这里会显示最近 6 次滚轮事件。</p>
      ) : (
        <ul className="font-mono">
          {samples.map((sample) => (
            <li key={sample.at}>{lineOf(sample)}</li>
          ))}
        </ul>
      )}
      <p>一直显示「像素 · 未接管」= 当前设备是触控板或高精度滚轮，这类输入本身连续，会直通原生。</p>
    </div>
  );
}

/**
 * A tick with a delta of 100.4, mode 0, handled by a scroller called "chat" after 80.2 ms reads
 * "Δy 100 · mode 0 · 刻度 · 已接管 chat · 间隔 80ms". A gap of 1000 ms or more is left out. Forcing is
 * named only for events that are not ticks.
 */
function lineOf({ deltaY, deltaMode, gesture, forced, handled, scroller, gapMs }: WheelSample): string {
  return [
    `Δy ${Math.round(deltaY)}`,
    `mode ${deltaMode}`,
    gesture === "tick" ? "刻度" : forced ? "像素·强制" : "像素",
    handled ? `已接管 ${scroller}` : "未接管",
    ...(gapMs < 1000 ? [`间隔 ${Math.round(gapMs)}ms`] : []),
  ].join(" · ");
}

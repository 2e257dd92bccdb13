import { isInvitationDuration } from "@riziro/shared/core";
import { readTypedNumber } from "../../../lib/typed-number";

export const units = [
  { value: "60", label: "分钟" },
  { value: "3600", label: "小时" },
  { value: "86400", label: "天" },
] as const;

/** Whole seconds from one minute to thirty days; half a unit counts too. */
export function secondsOf(amount: string, unit: string): number | undefined {
  const seconds = (readTypedNumber(amount) ?? NaN) * Number(unit);
  // 1.1 minutes are 66 seconds, whatever the computer makes of it.
  const whole = Math.round(seconds);
  return Math.abs(whole - seconds) < 1e-6 && isInvitationDuration(whole) ? whole : undefined;
}

/** The two largest units that are left. */
export function remainingText(ms: number): string {
  const seconds = Math.max(0, Math.ceil(ms / 1000));
  const parts = [
    [Math.floor(seconds / 86_400), "天"],
    [Math.floor(seconds / 3600) % 24, "小时"],
    [Math.floor(seconds / 60) % 60, "分"],
    [seconds % 60, "秒"],
  ] as const;
  const first = parts.findIndex(([amount]) => amount > 0);
  return parts
    .slice(Math.max(first, 0), Math.max(first, 0) + 2)
    .filter(([amount]) => amount > 0)
    .map(([amount, unit]) => `${amount} ${unit}`)
    .join(" ");
}

/** What is left of the plans behind channels. All who show one channel's quota share one answer. */
import type { Channel, PlanQuotaResult, PlanQuotaWindow } from "@riziro/shared/messages";
import { quotaServiceOf } from "@riziro/shared/providers";
import { atom, useAtomValue, useSetAtom } from "jotai";
import { useEffect } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { desktopChannelsAtom } from "./channel-list";

/**
 * What is known of one channel's quota. `quota` is missing until the first answer for this version
 * of the channel.
 */
interface KnownQuota {
  quota?: PlanQuotaResult;
  refreshing: boolean;
  /** Of the channel as it was then: another key has another quota. */
  channelUpdatedAt: number;
}

/**
 * An answer younger than this is used again, unless somebody asks for a refresh.
 */
const FRESH_MS = 60_000;

const planQuotaCache = atom<Readonly<Record<string, KnownQuota>>>({});

/**
 * Asks for a quota unless the cache can serve it. A request under way for the same or a later
 * version of the channel is never doubled, not even by a forced one; a fresh answer stops only an
 * unforced one.
 */
const loadQuotaAtom = atom(null, async (get, set, channelId: string, channelUpdatedAt: number, isForced: boolean) => {
  const known = get(planQuotaCache)[channelId];
  const isCurrent = known !== undefined && known.channelUpdatedAt >= channelUpdatedAt;
  const isFresh = Date.now() - (known?.quota?.updatedAt ?? 0) < FRESH_MS;
  if (isCurrent && (known.refreshing || (isFresh && !isForced))) return;
  // The old quota stays visible during a refresh, but only for the same version of the channel.
  // After a change it is dropped, and nothing shows until the new answer is there.
  const asking = { ...(isCurrent && known), channelUpdatedAt, refreshing: true };
  const keep = (entry: KnownQuota) => set(planQuotaCache, (all) => ({ ...all, [channelId]: entry }));
  keep(asking);
  // A failure becomes an ordinary result stamped with the present time. It therefore counts as
  // fresh too, and is not asked again for a minute unless forced.
  const quota = await desktopAPI.getChannelPlanQuota(channelId).catch((error: unknown): PlanQuotaResult => {
    const message = (error as Error).message || "订阅额度查询失败";
    return { supported: false, provider: "custom", windows: [], updatedAt: Date.now(), message };
  });
  // Compares by identity: if a request for a later version has put its own entry here meanwhile,
  // this answer is out of date and is dropped.
  if (get(planQuotaCache)[channelId] !== asking) return;
  keep({ quota, refreshing: false, channelUpdatedAt: quota.channelUpdatedAt ?? channelUpdatedAt });
});

const hasQuota = (channel: Channel) => channel.hasApiKey && !channel.serverManaged && quotaServiceOf(channel);

/** Nothing for a channel that has no plan. */
export function useChannelPlanQuota(channelId: string | null | undefined) {
  const channel = useAtomValue(desktopChannelsAtom)?.find((each) => each.id === channelId && hasQuota(each));
  const { id, updatedAt = 0 } = channel ?? {};
  const known = useAtomValue(planQuotaCache)[id ?? ""];
  const load = useSetAtom(loadQuotaAtom);
  // Runs again when the channel's `updatedAt` changes. Several components may do this for one
  // channel, since `loadQuotaAtom` lets only the first request through.
  useEffect(() => void (id && load(id, updatedAt, false)), [id, updatedAt, load]);
  return {
    quota: known?.quota,
    refreshing: known?.refreshing ?? false,
    refresh: () => void (id && load(id, updatedAt, true)),
  };
}

export const remainingOf = (window: PlanQuotaWindow) => window.remainingLabel ?? `${window.remainingPercent}%`;

const dateOf = (time: number) =>
  new Date(time).toLocaleString("zh-CN", { month: "numeric", day: "numeric", hour: "2-digit", minute: "2-digit" });

/**
 * Nothing for a missing or past time. Units are rounded down: 30 seconds give 1 minute, 119
 * minutes stay minutes, 120 become 2 hours, and 47 hours become 1 day with the date added.
 */
export function formatQuotaReset(resetAt: number | undefined, now = Date.now()): string | undefined {
  if (!resetAt || resetAt <= now) return undefined;
  const minutes = Math.floor((resetAt - now) / 60_000);
  const hours = Math.floor(minutes / 60);
  if (hours < 2) return `${Math.max(1, minutes)} 分钟后重置`;
  return hours < 24 ? `${hours} 小时后重置` : `${Math.floor(hours / 24)} 天后重置 · ${dateOf(resetAt)}`;
}

export function formatPlanQuotaTooltip({ supported, message, planName, windows }: PlanQuotaResult): string {
  if (!supported) return message || "订阅额度不可用";
  const lineOf = (window: PlanQuotaWindow) =>
    `${window.label}: 剩余 ${remainingOf(window)}${window.resetAt ? `，重置 ${dateOf(window.resetAt)}` : ""}`;
  // The plan's name comes first, then one line for each window.
  return [planName || "订阅额度", ...windows.map(lineOf)].join("\n");
}

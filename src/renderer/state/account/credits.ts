import { isRecord } from "@riziro/shared";
import { atom } from "jotai";
import type { Store } from "../core-target/core-target-atoms";
import { desktopAPI } from "../../lib/desktop-api";
import { accountAtom, readAccount } from "./account";
import type { Fields } from "./requests";

interface AccountCredits {
  /** As they are shown: ten times what the service counts. */
  balance: number;
  ofPackage: number;
  ofReferrals: number;
  purchased: number;
  consumed: number;
  /** What the present period began with; null until the service says so. */
  cycleTotal: number | null;
  membershipTier: string;
}

const lastReadAtom = atom<{ teamAccountId?: string; credits: AccountCredits | null }>({ credits: null });

/** Null until the balance of whoever is signed in is known: what could not be read is not 0. */
export const creditsAtom = atom((get) => {
  const { hasCredits, teamAccountId } = get(accountAtom);
  const lastRead = get(lastReadAtom);
  return hasCredits && lastRead.teamAccountId === teamAccountId ? lastRead.credits : null;
});

export type CreditsState = "normal" | "low" | "exhausted" | "overdrawn";

const LOW_SHARE = 0.1;
const LOW_CREDITS = 20;
/** In which the service counts the quota of keys, for one credit as it is shown. */
const QUOTA_PER_CREDIT = 50_000;

export function creditsStateOf({ balance, cycleTotal }: AccountCredits): CreditsState {
  if (balance < 0) return "overdrawn";
  if (balance === 0) return "exhausted";
  return balance < Math.max(LOW_CREDITS, (cycleTotal ?? 0) * LOW_SHARE) ? "low" : "normal";
}

const numbers = new Intl.NumberFormat("zh-CN", { maximumFractionDigits: 1 });
export const creditsText = (credits: number): string => numbers.format(credits);
export const shownCredits = (counted: number): number => Math.round(counted * 100) / 10;

export const toQuotaDisplayAmount = (amount?: number | null): number =>
  amount && amount > 0 ? Math.max(0.001, Math.round((amount / QUOTA_PER_CREDIT) * 1000) / 1000) : 0;

export const toQuota = (credits: number): number => Math.round(credits * QUOTA_PER_CREDIT);

function readCredits(data: unknown): AccountCredits | null {
  if (!isRecord(data) || typeof data.balance !== "number") return null;
  const { balance, balancePackage, balanceReferral, balancePurchased, lifetimeConsumed, membershipTier } = data;
  const amount = (value: unknown) => shownCredits(typeof value === "number" ? value : 0);
  const { totalAllocated } = (data.cycleSummary ?? {}) as Fields;
  return {
    balance: shownCredits(balance),
    ofPackage: amount(balancePackage),
    ofReferrals: amount(balanceReferral),
    purchased: amount(balancePurchased),
    consumed: amount(lifetimeConsumed),
    cycleTotal: typeof totalAllocated === "number" ? shownCredits(totalAllocated) : null,
    membershipTier: typeof membershipTier === "string" && membershipTier ? membershipTier : "free",
  };
}

let reading: { teamAccountId: string; done: Promise<void> } | undefined;

/** What was known stays when the service does not answer, and goes when it knows nobody here. */
export async function refreshAccountCredits(store: Store): Promise<void> {
  const { hasCredits, teamAccountId } = store.get(accountAtom);
  if (!hasCredits || !teamAccountId || !navigator.onLine) return;
  if (reading?.teamAccountId !== teamAccountId) {
    const mine = { teamAccountId, done: read(store, teamAccountId) };
    reading = mine;
    void mine.done.finally(() => reading === mine && (reading = undefined));
  }
  await reading.done;
}

async function read(store: Store, teamAccountId: string): Promise<void> {
  try {
    const answer = await desktopAPI.auth.request({ method: "GET", path: "/v1/account/credits" });
    if (store.get(accountAtom).teamAccountId !== teamAccountId) return;
    const isUnknown = !answer || answer.status === 401 || answer.status === 403;
    const credits = answer?.ok ? readCredits(answer.data) : null;
    if (credits || isUnknown) store.set(lastReadAtom, { teamAccountId, credits });
  } catch {
    // the next reading may succeed
  }
}

/** After a purchase or a code: the account may have other rights, and models that it had not. */
export async function refreshAccountRights(store: Store): Promise<void> {
  await desktopAPI
    .getAccountCapabilities(true)
    .then(readAccount)
    .then((account) => store.set(accountAtom, account))
    .catch(() => {}); // the balance may be had all the same
  // A reading that is under way may have begun before the account changed.
  await reading?.done;
  await refreshAccountCredits(store);
}

export const cycleShare = ({ balance, cycleTotal }: AccountCredits): number =>
  cycleTotal && cycleTotal > 0 ? Math.min(1, Math.max(0, balance / cycleTotal)) : 0;

export function cycleText(credits: AccountCredits): string {
  const { balance, cycleTotal } = credits;
  if (cycleTotal === null) return "本周期额度同步中…";
  return `本周期: ${creditsText(balance)} / ${creditsText(cycleTotal)}（${Math.round(cycleShare(credits) * 100)}%）`;
}

export const sourcesText = ({ ofPackage, ofReferrals, purchased }: AccountCredits): string =>
  `套餐: ${creditsText(ofPackage)} | 返利: ${creditsText(ofReferrals)} | 充值: ${creditsText(purchased)}`;

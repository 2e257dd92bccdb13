/*
 * Shows the account's balance as an icon button that opens the credits settings. An effect asks
 * for fresh numbers, the atom delivers them, and the state derived from them picks the icon's
 * colour and the end of the tooltip.
 */
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { Coins } from "lucide-react";
import { useEffect } from "react";
import { accountAtom } from "../../state/account/account";
import {
  creditsAtom,
  creditsStateOf,
  creditsText,
  cycleText,
  refreshAccountCredits,
  sourcesText,
  type CreditsState,
} from "../../state/account/credits";
import { useAppSetting } from "../../state/settings/app-settings";
import { openSettingsAtom } from "../../state/settings/settings-dialog";
import { IconButton } from "../../ui/icon-button";

const REFRESH_MS = 60_000;
/**
 * The ending is glued to the last tooltip line, the one with the sources. Only the overdrawn one
 * starts with a line break and so gets a line of its own.
 */
const looks: Readonly<Record<CreditsState, { tone: string; ending: string }>> = {
  normal: { tone: "", ending: "" },
  low: { tone: "text-warning", ending: "（偏低）" },
  exhausted: { tone: "text-danger", ending: "（已耗尽）" },
  overdrawn: { tone: "text-danger", ending: "\n已透支！" },
};

/** How much the account has left to pay for models with. */
export function CreditsBadge() {
  const store = useStore();
  const isShown = useAppSetting("showCreditsInSidebar");
  const { hasCredits, teamAccountId } = useAtomValue(accountAtom);
  const credits = useAtomValue(creditsAtom);
  const openSettings = useSetAtom(openSettingsAtom);

  // The body doesn't read `teamAccountId`; it is a dependency so that a change of team refreshes
  // at once and restarts the timer. Without credits there is one refresh and no polling.
  useEffect(() => {
    void refreshAccountCredits(store);
    if (!hasCredits) return;
    const timer = setInterval(() => void refreshAccountCredits(store), REFRESH_MS);
    return () => clearInterval(timer);
  }, [store, hasCredits, teamAccountId]);

  if (!isShown || !credits) return null;
  const name = `我的积分 ${creditsText(credits.balance)}`;
  const { tone, ending } = looks[creditsStateOf(credits)];
  return (
    <IconButton
      label={name}
      tooltip={[name, cycleText(credits), sourcesText(credits) + ending].join("\n")}
      tooltipSide="right"
      icon={<Coins className={tone} />}
      onClick={() => openSettings("credits")}
    />
  );
}

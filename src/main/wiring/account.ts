/*
 * Ties the account to the program's life: it is restored at startup and whenever the machine
 * wakes, and closed on quitting.
 */
import type { Areas } from "./areas";

export function wireAccount({ desktop, services, startup, quit }: Areas): void {
  const { account } = services;
  startup.push({
    label: "restoreAccountSession",
    kind: "with-data",
    run: account.restore,
    forget: account.readAgain,
  });
  desktop.presence.onPower((event) => {
    if (event === "resumed") void account.restore();
  });
  quit.flush.push({ label: "accountSession", run: account.close });
}

import type { Areas } from "./areas";

export function wireAccount({ core, desktop, services, startup, quit }: Areas): void {
  const { account } = services;
  core.onDataReturned(account.readAgain);
  startup.push({ label: "restoreAccountSession", kind: "with-data", run: account.restore });
  desktop.presence.onPower((event) => {
    if (event === "resumed") void account.restore();
  });
  quit.flush.push({ label: "accountSession", run: account.close });
}

import { statSync } from "node:fs";
import { hostname } from "node:os";
import type { DesktopRuntime } from "@riziro/desktop";
import { isRecord, nameSome } from "@riziro/shared";
import { createJsonDocument } from "@riziro/storage/files";
import type { ConfigLayout } from "@riziro/storage/root";

/** Where the data has been used. Computers are given other names by their networks, and a mended one has other folders. */
interface Place {
  computer: string;
  folder: string;
}

interface CopiedDataPorts {
  dialogs: Pick<DesktopRuntime["dialogs"], "showMessage">;
  layout: Pick<ConfigLayout, "configDir" | "knownComputersPath">;
  /** What works by itself. */
  listStandby(): readonly string[];
  computer?: string;
}

/**
 * Whoever moves to a new computer copies their data, and some keep it in a folder that is synchronised. While the other
 * computer is in use, too, what works by itself does so on both. The person hears of that once, where the data is new.
 */
export function tellPersonOfCopy({ dialogs, layout, listStandby, computer = hostname() }: CopiedDataPorts): void {
  const document = createJsonDocument<readonly Place[]>({
    path: layout.knownComputersPath,
    initial: () => [],
    parse: (stored) => (Array.isArray(stored) ? stored.filter(isPlace) : []),
  });
  const known = document.read().value;
  const folder = String(statSync(layout.configDir, { bigint: true }).ino);
  if (known.some((place) => place.computer === computer && place.folder === folder)) return;
  const others = known.filter((place) => place.computer !== computer && place.folder !== folder);
  document.write([...others, { computer, folder }]);
  const standby = listStandby();
  if (known.length === 0 || others.length < known.length || standby.length === 0) return;
  const title = "这份数据来自另一台电脑";
  const text = [
    `这些在这台电脑上也会自动工作：${nameSome(standby)}。`,
    `如果「${others.at(-1)!.computer}」还在使用，定时任务会执行两遍，机器人的每条消息只会到其中一台。请在其中一台上停用它们。`,
  ].join("\n\n");
  void dialogs.showMessage({ kind: "info", title, text }).catch(() => {});
}

const isPlace = (entry: unknown): entry is Place =>
  isRecord(entry) && typeof entry.computer === "string" && typeof entry.folder === "string";

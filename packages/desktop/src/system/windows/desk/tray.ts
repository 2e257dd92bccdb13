/*
 * Shows an icon through the desk's process and answers its news. A click has the menu read afresh
 * and sent, and the entry chosen comes back as a number that leads to its action.
 */
import { statusIconPixels } from "../../../icon";
import type { MenuItem, Tray, TrayOptions } from "../../../runtime";
import { hear, order, repeat, tell } from ".";
import type { DeskMenuItem, DeskOrder } from "./program";

const SIDE = 32;

/** The picture of other desktops has its bytes in the opposite order. */
function picture(): string {
  const points = Buffer.from(statusIconPixels());
  // Turns each point around in place: alpha, red, green, blue 255, 10, 20, 30 becomes 30, 20, 10,
  // 255.
  for (let at = 0; at < points.length; at += 4) points.subarray(at, at + 4).reverse();
  return points.toString("base64");
}

export async function showTray({ title, menu }: TrayOptions): Promise<Tray> {
  const icon: DeskOrder = { kind: "icon", title, picture: picture(), side: SIDE };
  await order(icon);
  let actions: (() => void)[] = [];
  function read(items: readonly MenuItem[]): DeskMenuItem[] {
    return items.map((item) => {
      if (item === "separator") return {};
      const { label, run, items: inner } = item;
      // The new length serves as id, so the first action has 1; zero is what Windows answers when
      // nothing was chosen.
      return { label, ...(run && { id: actions.push(run) }), ...(inner && { items: read(inner) }) };
    });
  }
  const releases = [
    repeat(icon),
    hear((news) => {
      if (news.kind === "clicked") {
        // The ids count from 1 again for each menu.
        actions = [];
        tell({ kind: "menu", items: read(menu()) });
      } else if (news.kind === "chosen") actions[news.id - 1]?.();
    }),
  ];
  return {
    // The menu is asked for when the person opens it.
    renew() {},
    hide() {
      // Released first, or a new process would be ordered to show the icon again.
      for (const release of releases) release();
      tell({ kind: "no-icon" });
    },
  };
}

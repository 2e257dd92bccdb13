import { statusIconPixels } from "../../../icon";
import type { MenuItem, Tray, TrayOptions } from "../../../runtime";
import { desk } from ".";
import type { DeskMenuItem } from "./program";

const SIDE = 32;

/** The picture of other desktops has its bytes in the opposite order. */
function picture(): string {
  const points = Buffer.from(statusIconPixels());
  for (let at = 0; at < points.length; at += 4) points.subarray(at, at + 4).reverse();
  return points.toString("base64");
}

export async function showTray({ title, menu }: TrayOptions): Promise<Tray> {
  const { order, hear } = await desk();
  let actions: (() => void)[] = [];
  function read(items: readonly MenuItem[]): DeskMenuItem[] {
    return items.map((item) => {
      if (item === "separator") return {};
      const { label, run, items: inner } = item;
      return { label, ...(run && { id: actions.push(run) }), ...(inner && { items: read(inner) }) };
    });
  }
  const release = hear((news) => {
    if (news.kind === "clicked") {
      actions = [];
      order({ kind: "menu", items: read(menu()) });
    } else if (news.kind === "chosen") actions[news.id - 1]?.();
  });
  order({ kind: "icon", title, picture: picture(), side: SIDE });
  return {
    // The menu is asked for when the person opens it.
    renew() {},
    hide() {
      release();
      order({ kind: "no-icon" });
    },
  };
}

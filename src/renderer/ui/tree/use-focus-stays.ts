import { useEffect, type RefObject } from "react";

const rowsIn = (panel: HTMLElement) => [...panel.querySelectorAll<HTMLElement>("[data-file-row]")];

/**
 * A row leaves when its file is renamed, moved, deleted or reverted, and would take the focus with it. The row that is
 * now in its place gets it, unless that has gone to a menu or dialog; then it does when those have closed.
 */
export function useFocusStays(panelRef: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const panel = panelRef.current!;
    let held: { row: HTMLElement; place: number } | undefined;

    const observer = new MutationObserver(() => {
      if (!held || held.row.isConnected || document.activeElement !== document.body) return;
      const rows = rowsIn(panel);
      const selected = rows.find((row) => row.ariaSelected === "true");
      (selected ?? rows[held.place] ?? rows.at(-1) ?? panel.querySelector("button"))?.focus({ preventScroll: true });
    });

    function follow({ target }: Event): void {
      if (!(target instanceof Element) || target.closest("[role=menu], [role=alertdialog]")) return;
      const rows = panel.contains(target) ? rowsIn(panel) : [];
      // The buttons of a changed file stand beside its row.
      const place = rows.findIndex((row) => row.contains(target) || (!row.role && row.parentElement!.contains(target)));
      held = rows[place] && { row: rows[place], place };
      if (held) observer.observe(document.body, { childList: true, subtree: true });
      else observer.disconnect();
    }

    document.addEventListener("focusin", follow);
    return () => {
      document.removeEventListener("focusin", follow);
      observer.disconnect();
    };
  }, [panelRef]);
}

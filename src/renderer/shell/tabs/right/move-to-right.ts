/*
 * Moves a tab to the right surface, with flushSync so that the change is rendered before the focus
 * goes there; a refusal ends in a toast.
 */
import { flushSync } from "react-dom";
import { toast } from "../../../lib/toast";
import { showOnRightSurface, type Store, type TabRecord } from "../../../state";
import { focusTabView } from "../../../state/keys";

export function moveToRight(store: Store, { id }: TabRecord): void {
  if (flushSync(() => showOnRightSurface(store, id))) focusTabView(id);
  else toast.info("当前无法移到右栏，请检查窗口宽度或是否仍在编辑");
}

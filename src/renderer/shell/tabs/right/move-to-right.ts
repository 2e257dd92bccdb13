import { toast } from "sonner";
import { showOnRightSurface, type Store, type TabRecord } from "../../../state";

export function moveToRight(store: Store, { id }: TabRecord): void {
  if (!showOnRightSurface(store, id)) toast.info("当前无法移到右栏，请检查窗口宽度或是否仍在编辑");
}

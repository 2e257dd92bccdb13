import { toast } from "./toast";

/** Into the clipboard. `done` tells the person that it is there; the answer is whether it is. */
export async function copyText(text: string, done: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
  } catch (error) {
    console.error("[复制] 复制失败:", error);
    toast.error("复制失败，请手动复制");
    return false;
  }
  toast.success(done);
  return true;
}

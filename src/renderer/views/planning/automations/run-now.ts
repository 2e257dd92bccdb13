import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";

/** Tells the person what becomes of the run that they want. */
export async function runNow(id: string, name: string): Promise<void> {
  const start = await desktopAPI.runAutomationNow(id);
  if (start === "running") toast.info(`「${name}」正在运行`, { description: "这次结束后会再运行一次" });
  else if (start === "waiting") toast.info(`「${name}」在排队`, { description: "它的会话正忙，空闲后会自动开始" });
  else toast.success(`已开始运行「${name}」`, { description: "可在运行记录里打开它的会话" });
}

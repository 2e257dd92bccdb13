/*
 * Names each environment kind for display; a kind without a label does not compile.
 */
import type { ExecutionEnvironment } from "@riziro/shared/messages";

export const kindLabels: Readonly<Record<ExecutionEnvironment["kind"], string>> = {
  local: "这台电脑",
  paired: "已配对内核",
  ssh: "SSH 主机",
};

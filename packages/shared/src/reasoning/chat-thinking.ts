import { matchesModel, modelName } from "../models";
import { isDashScopeAddress } from "../providers";
import { QWEN_WITH_SWITCH } from "./model-families";

/** These models think until "enable_thinking" says no, and then answer only in streams. No other service knows it. */
export function hasQwenSwitch(provider: string, address: string, modelId: string): boolean {
  const isTheirMaker = provider === "qwen" || isDashScopeAddress(address);
  return isTheirMaker && matchesModel(QWEN_WITH_SWITCH, modelName(modelId));
}

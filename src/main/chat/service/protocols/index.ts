import { openAiCompletions } from "./openai-completions";
import type { ProtocolAdapter } from "./adapter";

export type * from "./adapter";

export function chooseProtocolAdapter(): ProtocolAdapter {
  return openAiCompletions;
}

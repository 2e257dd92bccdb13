/** The first that the id contains. */
const LABELS = [
  ["deepseek-v4.1-flash", "DeepSeek 4.1 Flash"],
  ["deepseek-v4.1", "DeepSeek 4.1"],
  ["deepseek-chat", "DeepSeek V3"],
  ["deepseek-reasoner", "DeepSeek R1"],
  ["claude-3-7-sonnet", "Claude 3.7 Sonnet"],
  ["claude-3-5-sonnet", "Claude 3.5 Sonnet"],
  ["gpt-4o", "GPT-4o"],
] as const;

/** What a model is called of which no channel tells the name any more. */
export function fallbackModelLabel(modelId: string): string {
  return LABELS.find(([part]) => modelId.includes(part))?.[1] ?? modelId;
}

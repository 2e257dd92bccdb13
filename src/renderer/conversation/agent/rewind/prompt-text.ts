const leadingBlocks = /^(?:\s*<(attached_files|quoted_file|quoted_context|referenced_sessions)[\s>][^]*?<\/\1>)+\s*/;

/** The files and quotes that stand in front of a prompt go along unchanged when its words are edited. */
export function splitPrompt(prompt: string): { preservedPrefix: string; text: string } {
  const blocks = leadingBlocks.exec(prompt)?.[0] ?? "";
  return { preservedPrefix: blocks && `${blocks.trimEnd()}\n\n`, text: prompt.slice(blocks.length) };
}

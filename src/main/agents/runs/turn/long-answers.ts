import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import type { AgentTool, ToolContent, ToolOutcome } from "@riziro/agent-core/contract";
import { shortened, textsIn } from "@riziro/shared";

/** In characters. More would push the person's own words out of the model's window. */
const MOST_SAID = 100_000;

/**
 * What a tool says beyond this is kept in a file that goes with the session, and the model reads on there: a long table
 * or document is neither lost nor broken off for good.
 */
export function keepingLongAnswers(tool: AgentTool, folder: string): AgentTool {
  return { ...tool, run: async (input, call) => withinLimit(await tool.run(input, call), folder) };
}

async function withinLimit(outcome: ToolOutcome, folder: string): Promise<ToolOutcome> {
  const whole = textsIn(outcome.content).join("\n");
  if (whole.length <= MOST_SAID) return outcome;
  let room = MOST_SAID;
  const content = outcome.content.flatMap((item): ToolContent | [] => {
    if (item.type !== "text") return item;
    const text = shortened(item.text, room, "");
    room -= text.length;
    return text ? { type: "text", text } : [];
  });
  const note = `…（结果共 ${whole.length} 个字符，以上只是开头。${await keep(whole, folder)}）`;
  return { ...outcome, content: [...content, { type: "text", text: note }] };
}

async function keep(text: string, folder: string): Promise<string> {
  const file = path.join(folder, `${randomUUID()}.txt`);
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFile(file, inLines(text), { mode: 0o600 });
    return `全文在 ${file}，请分段读取其余内容`;
  } catch (error) {
    return `其余内容无法保存（${(error as Error).message}）`;
  }
}

/** Files are read by lines, and a table as JSON is a single one. */
function inLines(text: string): string {
  try {
    return JSON.stringify(JSON.parse(text), null, 1);
  } catch {
    return text;
  }
}

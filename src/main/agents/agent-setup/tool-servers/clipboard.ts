/*
 * Gives an agent one tool that puts text on the system clipboard, after refusing text that is
 * empty or over the limit.
 */
import { defineAgentTool, jsonOutcome, type AgentTool } from "@riziro/agent-core/contract";
import type { DesktopRuntime } from "@riziro/desktop";
import * as z from "zod";

const MOST_CHARACTERS = 64_000;

export function createClipboardTool(desktop: Pick<DesktopRuntime, "clipboard">): AgentTool {
  return defineAgentTool({
    server: "clipboard",
    name: "clipboard_write_text",
    leaves: "nothing",
    knownAs: "clipboard_write_text",
    description:
      "写入文本到系统剪贴板。需要把文本放到剪贴板供之后手动粘贴时使用本工具；写入前请确认文本不含不应泄露到剪贴板的敏感信息。",
    input: () => z.object({ text: z.string().describe("要写入系统剪贴板的完整文本。") }),
    async run({ text }) {
      // Spreading counts code points, not UTF-16 units: "a😀" counts as 2 although its length is 3.
      // The limit and the reported number both use this count.
      const writtenChars = [...text].length;
      if (writtenChars === 0) throw new Error("要写入剪贴板的文本不能为空。");
      if (writtenChars > MOST_CHARACTERS)
        throw new Error(`文本超过 ${MOST_CHARACTERS} 个字符上限，请先精简后再写入剪贴板。`);
      await desktop.clipboard.writeText(text);
      return jsonOutcome({ writtenChars, message: `已写入 ${writtenChars} 个字符到系统剪贴板。` });
    },
  });
}

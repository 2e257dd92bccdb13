/** What tools that are not ours may put into a conversation. More would push the person's own words out of the model's window. */
import type { ToolContent } from "../contract";

export { callableName } from "./callable-name";
export { withCallableParameters } from "./callable-parameters";

/** In characters: the descriptions of all tools of one server or plugin, or one answer. */
const MOST_TOLD = 100_000;

/** In their own order, which has the important ones first where there is any. */
export function thatFit<Tool>(tools: readonly Tool[], lengthOf: (tool: Tool) => number): readonly Tool[] {
  let room = MOST_TOLD;
  return tools.filter((tool) => {
    const told = lengthOf(tool);
    if (told > room) return false;
    room -= told;
    return true;
  });
}

export function abridged(content: readonly ToolContent[]): ToolContent[] {
  let room = MOST_TOLD;
  let length = 0;
  const kept = content.flatMap((item): ToolContent | [] => {
    if (item.type !== "text") return item;
    const text = item.text.slice(0, room);
    length += item.text.length;
    room -= text.length;
    return text || !item.text ? { type: "text", text } : [];
  });
  if (length <= MOST_TOLD) return kept;
  return [...kept, { type: "text", text: `…（结果共 ${length} 个字符，其余已省略）` }];
}

/** What tools that are not ours may put into a conversation. More would push the person's own words out of the model's window. */
export { callableName } from "./callable-name";
export { withCallableParameters } from "./callable-parameters";

/** In characters: the descriptions of all tools of one server or plugin. */
export const MOST_TOLD = 100_000;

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

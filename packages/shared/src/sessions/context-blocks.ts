/** What the composer and the host add to a prompt for the agent. People never see it as their own text. */
const contextTags = ["attached_files", "quoted_file", "quoted_context", "referenced_sessions"];

export function stripContextBlocks(text: string): string {
  return contextTags.reduce(removeTaggedBlocks, text).trim();
}

/** Each block goes with the line breaks behind it. One that is never closed is text like any other. */
function removeTaggedBlocks(text: string, tag: string): string {
  const opening = new RegExp(`<${tag}(?=[\\s>])`, "g");
  const closing = `</${tag}>`;
  let kept = "";
  let position = 0;
  for (let match = opening.exec(text); match; match = opening.exec(text)) {
    const end = text.indexOf(closing, match.index);
    if (end === -1) break;
    kept += text.slice(position, match.index);
    position = end + closing.length;
    while (text[position] === "\n" || text[position] === "\r") position++;
    opening.lastIndex = position;
  }
  return kept + text.slice(position);
}

import { markReader } from "./marks";

/** The words without the marks of Markdown. Lists keep their dashes and numbers, as people write them anyway. */
export const plainTextOf: (markdown: string) => string = markReader(
  [/^(?:#{1,6} |> ?)/],
  ({ block, code, escaped, label, address, stressed, lineEnd }) => {
    if (address) return label && label !== address ? `${plainTextOf(label)} (${address})` : address;
    if (lineEnd) return "\n";
    return stressed ? plainTextOf(stressed) : (block ?? code ?? escaped ?? "");
  },
);

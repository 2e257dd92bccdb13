/*
 * Carries mentions past the Markdown parser and draws them as chips. holdMentions replaces each
 * token with a numbered sign and returns a plugin that resolves the signs in the parsed tree. That
 * plugin writes the mention as JSON into a "data" element, from which MentionChip reads it back.
 */
import { mayMention, mentionsIn, type Mention, type MentionKind } from "@riziro/shared/quotes";
import { Blocks, MessagesSquare, Plug } from "lucide-react";
import type { Root, RootContent } from "mdast";
import type { ComponentProps } from "react";
import { useMentionName } from "../../state/agents";
import { FilePathChip, inlineChip } from "../files/file-path-chip";
import { visitNodes } from "./visit-nodes";

/**
 * Turns the tokens of mentions into chips. A path such as `__init__.py` or `a\_b` would be read as formatting, so the
 * tokens are taken out before the parser sees them, and `chips` puts them back.
 */
export function holdMentions(written: string) {
  const found = mayMention(written) ? mentionsIn(written) : [];
  // A token that is shown as code ends with the backtick.
  const held = found.filter(({ mention }) => !mention.id.includes("`"));
  if (held.length === 0) return { source: written, plugins: [] };
  const signOf = (place: number) => `\ufdd0${place}\ufdd1`;
  const signs = /\ufdd0(\d+)\ufdd1/g;
  // From the last to the first, because start and end count in the untouched text: a replacement
  // further on does not shift the places before it.
  const source = held.reduceRight(
    (text, { start, end }, place) => text.slice(0, start) + signOf(place) + text.slice(end),
    written,
  );
  const restore = (text: string) =>
    text.replace(signs, (sign, place: number) =>
      held[place] ? written.slice(held[place].start, held[place].end) : sign,
    );

  const chips = () => (tree: Root) =>
    visitNodes(tree, (node) => {
      // Addresses and code cannot hold a chip, so they get the token back as it was written.
      if ("url" in node) node.url = restore(node.url);
      if (node.type !== "text") return void ("value" in node && (node.value = restore(node.value)));
      // Splitting by a pattern with a group keeps the group: "a", sign 0, "b" gives "a", "0", "b",
      // so the odd places are numbers into held.
      return node.value.split(signs).map((value, place): RootContent => {
        const mention = place % 2 === 1 && held[Number(value)]?.mention;
        if (!mention) return { type: "text", value };
        return {
          type: "emphasis",
          data: { hName: "data", hProperties: { value: JSON.stringify(mention) } },
          children: [],
        };
      });
    });
  return { source, plugins: [chips] };
}

const looks = {
  skill: { Icon: Blocks, colours: "bg-primary-soft text-primary" },
  mcp: { Icon: Plug, colours: "bg-primary-soft text-primary" },
  session: { Icon: MessagesSquare, colours: "bg-success-soft text-success" },
} satisfies Record<Exclude<MentionKind, "file">, unknown>;

export function MentionChip({ value }: ComponentProps<"data">) {
  const mention = JSON.parse(String(value)) as Mention;
  const name = useMentionName(mention);
  if (mention.kind === "file") return <FilePathChip path={mention.id} />;
  // looks has no entry for files, so they must have returned above.
  const { Icon, colours } = looks[mention.kind];
  return (
    <span title={mention.id} className={`${inlineChip} ${colours}`}>
      <Icon aria-hidden />
      <span className="truncate">{name}</span>
    </span>
  );
}

/**
 * A draft is only text, whatever chips it shows: a mention is its token, and a quote its block, without a number and at
 * its place in the sentence. So drafts can be stored, queued, joined and copied by who knows nothing of chips.
 */
import { mentionLabel, mentionsIn, mentionToken, type Mention } from "./mentions";
import { buildQuotedContextBlock, type Quote } from "./quote";
import { parseQuotedFileBlocks } from "./quoted-blocks";

export type Chip = { mention: Mention } | { quote: Quote };

export const chipText = (chip: Chip) =>
  "mention" in chip ? mentionToken(chip.mention) : buildQuotedContextBlock({ ...chip.quote, ref: undefined });

const block = /(<quoted_(?:file|context) [^\n<]*>\n(?:[^<]|<(?!\/?quoted_))*\n<\/quoted_(?:file|context)>)/;

function quoteIn(written: string): Quote | undefined {
  const [quote] = parseQuotedFileBlocks(written).quotes;
  return quote?.text ? { ...quote, text: quote.text } : undefined;
}

/** The words and chips of a draft. Written one after the other they give the very same text. */
export function draftPieces(draft: string): (string | Chip)[] {
  return draft.split(block).flatMap((text, place): (string | Chip)[] => {
    if (place % 2 === 1) {
      const quote = quoteIn(text);
      return [quote && chipText({ quote }) === text ? { quote } : text];
    }
    let done = 0;
    const pieces = mentionsIn(text).flatMap(({ mention, start, end }) => {
      const before = text.slice(done, start);
      done = end;
      return [before, { mention }];
    });
    return [...pieces, text.slice(done)].filter(Boolean);
  });
}

/** Numbered in the order of the text. */
export const quotesInDraft = (draft: string): Quote[] =>
  draftPieces(draft)
    .flatMap((piece) => (typeof piece !== "string" && "quote" in piece ? piece.quote : []))
    .map((quote, place) => ({ ...quote, ref: place + 1 }));

export const mentionedIn = (draft: string, kind: Mention["kind"]): string[] => [
  ...new Set(
    draftPieces(draft).flatMap((piece) =>
      typeof piece !== "string" && "mention" in piece && piece.mention.kind === kind ? piece.mention.id : [],
    ),
  ),
];

const markerOf = (ref: number) => `[引用 ${ref}]`;

function withMarkers(draft: string, writeMention: (mention: Mention) => string): string {
  let count = 0;
  const write = (chip: Chip) => ("mention" in chip ? writeMention(chip.mention) : markerOf(++count));
  return draftPieces(draft)
    .map((piece) => (typeof piece === "string" ? piece : write(piece)))
    .join("");
}

/** As an agent gets them: the passages, and the words with their numbers. */
export const partsOfDraft = (draft: string) => ({
  passages: quotesInDraft(draft).map(buildQuotedContextBlock),
  words: withMarkers(draft, mentionToken),
});

export function messageOfDraft(draft: string): string {
  const { passages, words } = partsOfDraft(draft);
  return [...passages, words].join("\n\n");
}

/** The way back, for a message that is to be written anew. */
export function draftOfMessage(message: string): string {
  const { quotes, text } = parseQuotedFileBlocks(message);
  if (!quotes.some(({ ref }) => ref !== undefined)) return message;
  const left = new Map(quotes.map((quote, place) => [quote.ref ?? -place, { ...quote, text: quote.text ?? "" }]));
  const placed = text.replace(/\[引用 (\d+)\]/g, (marker, ref: string) => {
    const quote = left.get(Number(ref));
    left.delete(Number(ref));
    return quote ? chipText({ quote }) : marker;
  });
  return [...[...left.values()].map((quote) => chipText({ quote })), placed].join(" ");
}

/** For a line that shows no chips. */
export const draftInWords = (draft: string, labelOf = mentionLabel) =>
  withMarkers(draft, (mention) => mentionToken(mention)[0] + labelOf(mention));

/** Cards that stay as they are. */
export interface MessageCard {
  config: { wide_screen_mode: true };
  header: { title: PlainText; subtitle?: PlainText; template: CardColour };
  elements: CardElement[];
}

type CardColour = "blue" | "green" | "red";
interface PlainText {
  tag: "plain_text";
  content: string;
}
type CardElement = { tag: "hr" } | { tag: "markdown"; content: string } | { tag: "note"; elements: PlainText[] };

const plain = (content: string): PlainText => ({ tag: "plain_text", content });
export const markdown = (content: string): CardElement => ({ tag: "markdown", content });
/**
 * One object shared by all cards, and often several times within one, so it must not be changed.
 */
export const divider: CardElement = { tag: "hr" };
/**
 * The text is wrapped as plain_text and not as a markdown element, so hints can hold signs such as
 * < and | as they are.
 */
export const note = (content: string): CardElement => ({ tag: "note", elements: [plain(content)] });

export function messageCard(
  title: string,
  template: CardColour,
  elements: CardElement[],
  subtitle?: string,
): MessageCard {
  // Without a subtitle, or with an empty one, the key is left out of the header altogether.
  return {
    config: { wide_screen_mode: true },
    header: { title: plain(title), ...(subtitle && { subtitle: plain(subtitle) }), template },
    elements,
  };
}

export const errorCard = (text: string): MessageCard => messageCard("Agent 出错", "red", [markdown(text)]);

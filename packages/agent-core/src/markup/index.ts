/** Pieces of text for a model. */
const entities: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };

/** Names and titles come from people, folders and models: none of them may open or close a block. */
export const escapeMarkup = (text: string) =>
  text.replace(/[&<>"]/g, (sign) => entities[sign]!).replace(/[\r\n]+/g, " ");

/** A path or a name inside a sentence. It stays as it is, for the model will type it again. */
export const code = (text: string) => `\`${text.replace(/[\r\n]+/g, " ")}\``;

type Piece = string | false | undefined;

/** What does not apply leaves no gap. */
export const paragraphs = (...pieces: Piece[]) => pieces.filter(Boolean).join("\n\n");
export const lines = (...pieces: Piece[]) => pieces.filter(Boolean).join("\n");
export const bullets = (...pieces: Piece[]) => lines(...pieces.map((piece) => piece && `- ${piece}`));

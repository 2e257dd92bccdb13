/*
 * Translates a list of texts over HTTP and answers one string for each, in the same order. Texts
 * are cut into pieces, pieces are grouped into batches, and a few workers send the batches side by
 * side. One failed request fails the whole call, while a missing entry only leaves an empty
 * string.
 */
import { askService, type HttpClient } from "@riziro/desktop/network";
import { isRecord, parseJson } from "@riziro/shared";

const LONGEST_PIECE = 1800;
const PIECES_AT_ONCE = 25;
const REQUESTS_AT_ONCE = 4;
const TIME_LIMIT_MS = 20_000;
const LANGUAGE = "zh-Hans";

type TranslateTexts = (texts: readonly string[]) => Promise<string[]>;

/** One translation for each text, in order; empty where the service has none. */
export function createTranslationService(http: HttpClient, address: () => string): TranslateTexts {
  async function translatePieces(pieces: readonly string[]): Promise<string[]> {
    const query = new URLSearchParams({ from: "", to: LANGUAGE, isEnterpriseClient: "false" });
    const answer = await askService(
      http,
      {
        url: `${address().replace(/\/$/, "")}/translate/translatetext?${query}`,
        method: "POST",
        headers: { "content-type": "application/json", accept: "application/json" },
        body: JSON.stringify(pieces),
      },
      [],
      { timeLimitMs: TIME_LIMIT_MS },
    );
    if (!answer.isSuccess) throw new Error(`翻译接口返回 ${answer.status}`);
    const entries = readList(answer.text);
    if (!entries) throw new Error("翻译接口响应格式异常");
    // Goes by the pieces and not by the entries: a short answer is filled up with empty strings,
    // so later pieces keep their places.
    return pieces.map((_, index) => textIn(entries[index]));
  }

  return async (texts) => {
    const pieces = texts.flatMap(piecesOf);
    // 60 pieces make batches of 25, 25 and 10.
    const batches = Array.from({ length: Math.ceil(pieces.length / PIECES_AT_ONCE) }, (_, index) =>
      pieces.slice(index * PIECES_AT_ONCE, (index + 1) * PIECES_AT_ONCE),
    );
    const answers: string[][] = [];
    let nextBatch = 0;
    const work = async () => {
      // Nothing is awaited between reading and raising the counter, so no two workers take the
      // same batch.
      for (let index = nextBatch++; index < batches.length; index = nextBatch++) {
        // Stored by index, since batches may finish in another order than they began.
        answers[index] = await translatePieces(batches[index]!);
      }
    };
    await Promise.all(Array.from({ length: REQUESTS_AT_ONCE }, work));
    const translated = answers.flat();
    let place = 0;
    // Cuts each text again just as before, to know how many answers belong to it: 4000 plain
    // letters take three, for 1800, 1800 and 400.
    return texts.map((text) => piecesOf(text).reduce((whole) => whole + translated[place++], ""));
  };
}

/** Never between the two halves of one character. */
function piecesOf(text: string): string[] {
  // If the 1800th unit is the first half of a pair, the match steps back to 1799. An empty text
  // has no pieces.
  return text.match(new RegExp(`[^]{1,${LONGEST_PIECE}}(?![\\uDC00-\\uDFFF])`, "g")) ?? [];
}

function readList(text: string): unknown[] | undefined {
  const answer = parseJson(text);
  return Array.isArray(answer) ? answer : undefined;
}

function textIn(entry: unknown): string {
  const translations = isRecord(entry) ? entry["translations"] : undefined;
  const first: unknown = Array.isArray(translations) ? translations[0] : undefined;
  return isRecord(first) && typeof first["text"] === "string" ? first["text"] : "";
}

/**
 * What a log has and the runtime's own record of the conversation lacks. Both know a message by the same name. They are
 * compared from the end, where mostly the last reply settles it.
 */
import type { LineMeaning, TranscriptForm } from "@riziro/agent-core/contract";
import { isRecord } from "@riziro/shared";
import { isMainReply, isTaskEnd, promptTextOf, sentTextOf, type SDKMessage } from "@riziro/shared/agent-messages";
import { normalizeMessageProvenance } from "@riziro/shared/provenance";

type Names = Pick<TranscriptForm, "replyIdOf" | "meaningOf">;

interface Word {
  message: SDKMessage;
  name: string | undefined;
  /** What was said; a reply is known by its name alone. */
  text?: string;
  turn: number;
  /**
   * The prompt with which a turn begins tells the agent all that it has missed. What joins a turn tells only itself, and
   * may be read later than it was said, or never.
   */
  isJoining: boolean;
}

/** A command to the runtime tells the agent nothing. */
const isSaid = (message: SDKMessage) =>
  message._goalIteration !== undefined ||
  isTaskEnd(message) ||
  (promptTextOf(message) ?? "/compact").trim() !== "/compact";

function wordsIn(log: readonly SDKMessage[], isWhole: boolean, { replyIdOf }: Names): Word[] {
  let turn = 0;
  let runId: string | undefined;
  let isBegun = !isWhole;
  return log.flatMap((message, place) => {
    const own = normalizeMessageProvenance(message._provenance)?.runId;
    // Earlier versions did not say to which turn a message belongs.
    const isNew = place > 0 && (own === undefined ? isSaid(message) : own !== runId);
    runId = own ?? runId;
    if (isNew) turn++;
    isBegun &&= !isNew;
    if (isMainReply(message)) return { message, name: replyIdOf(message), turn, isJoining: false };
    if (!isSaid(message)) return [];
    const isJoining = isBegun;
    isBegun = true;
    return { message, name: message.uuid, text: sentTextOf(message)?.trim(), turn, isJoining };
  });
}

interface Missed {
  messages: SDKMessage[];
  /** False when more of them may lie further back in the log. */
  isAll: boolean;
}

/** Takes a log or, when that is not whole, its end; and the lines of the record, the newest first. */
export async function missedIn(
  log: readonly SDKMessage[],
  isWhole: boolean,
  newestLines: AsyncIterable<string>,
  form: Names,
): Promise<Missed> {
  const words = wordsIn(log, isWhole, form);
  const noted = new Set<Word>();
  /** What joins a turn says nothing of the others. */
  const isSure = (word: Word) => !word.isJoining && noted.has(word);

  function missing(): Word[] {
    const last = words.findLast(isSure);
    if (!last) return words;
    return words.filter((word, place) => {
      if (noted.has(word) || word.turn < last.turn) return false;
      if (word.isJoining || word.turn > last.turn) return true;
      // A reply that was cut off can have no name.
      return place > words.indexOf(last) && word.name !== undefined;
    });
  }

  function isSettled(): boolean {
    const first = words.findIndex(isSure);
    return first >= 0 && missing().every((word) => words.indexOf(word) > first);
  }

  if (words.length > 0) {
    for await (const line of newestLines) {
      const { reply, prompts } = meaningIn(line, form);
      const names = [...(prompts ?? []), reply];
      let found = words.filter(({ name }) => name !== undefined && names.includes(name));
      // Earlier versions have noted what was said without a name, or under another.
      if (prompts && found.length === 0) {
        const asked = missing().filter(({ text }) => text);
        found = asked
          .slice(-MOST_SOUGHT)
          .filter(({ text }) => isNotedIn(line, text!))
          .slice(-1);
      }
      for (const word of found) noted.add(word);
      if (found.length > 0 && isSettled()) break;
    }
  }
  const last = words.findLast(isSure);
  // Those from before replies had names cannot be compared.
  const isOld = !last && words.some(({ message }) => isMainReply(message)) && !words.some(isNamedReply);
  // Of a turn that has come to its end the agent has read all.
  const end = log.find((message) => message.type === "result");
  return {
    messages: isOld ? [] : missing().map(({ message }) => message),
    isAll: isWhole || (last !== undefined && (last.turn > 0 || end?.subtype === "success")),
  };
}

const isNamedReply = ({ message, name }: Word) => isMainReply(message) && name !== undefined;

function meaningIn(line: string, { meaningOf }: Names): LineMeaning {
  try {
    const record: unknown = JSON.parse(line);
    return isRecord(record) ? meaningOf(record) : {};
  } catch {
    return {}; // torn by a crash
  }
}

/** By their words only the latest are looked for: that costs much, and one of them is enough to go by. */
const MOST_SOUGHT = 5;

/** Enough to know a text by; the end of a long one may lie elsewhere. */
const KNOWN_BY = 200;

/** Whether a line of the record, which is JSON, holds the text as lines of their own. */
function isNotedIn(line: string, text: string): boolean {
  const pieces = line.split(JSON.stringify(text.slice(0, KNOWN_BY)).slice(1, -1));
  return pieces.slice(1).some((after, place) => {
    const before = pieces[place]!.trimEnd();
    const isBegun = before.endsWith('"') || before.endsWith("\\n");
    return isBegun && (text.length > KNOWN_BY || /^\s*(?:"|\\n)/.test(after));
  });
}

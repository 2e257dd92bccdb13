/** What was said, over several sessions of the speech service. */
interface DictationTranscript {
  committedText: string;
  currentSessionText: string;
  currentSessionId: string | null;
}

export const emptyTranscript: DictationTranscript = {
  committedText: "",
  currentSessionText: "",
  currentSessionId: null,
};

/** Only words in Latin letters need a blank between them. */
function joinTexts(first: string, second: string): string {
  const needsBlank = /[a-z0-9]$/i.test(first) && /^[a-z0-9]/i.test(second);
  return first + (needsBlank ? " " : "") + second;
}

export const heardSoFar = ({ committedText, currentSessionText }: DictationTranscript): string =>
  joinTexts(committedText, currentSessionText);

/** A later text of the same session takes the place of the earlier one. */
export function withHeard(before: DictationTranscript, sessionId: string, heard: string): DictationTranscript {
  const text = heard.trim();
  if (!text) return before;
  if (sessionId === before.currentSessionId) return { ...before, currentSessionText: text };
  return { committedText: heardSoFar(before), currentSessionText: text, currentSessionId: sessionId };
}

/** One provider answers a wrong key with 400, and says so only in words. */
const keyPattern = / API 错误 \(40[13]\)|API_KEY_INVALID|API key not valid/;

/** The words of a failed reply, and whether the user can mend it in the channel's settings. */
export function explainFailure(error: unknown): { text: string; isAboutKey: boolean } {
  // A log that was written by hand may hold anything here.
  const text = typeof error === "string" ? error : JSON.stringify(error);
  return { text: withoutEnvelope(text), isAboutKey: keyPattern.test(text) };
}

/** Providers wrap their sentence in JSON, which may have been cut off behind it. */
function withoutEnvelope(text: string): string {
  const [, before, sentence] =
    /^([^{]* API 错误 \(\d+\): )[[\s]*\{[^]*?"message": *("(?:[^"\\]|\\.)+")/.exec(text) ?? [];
  try {
    return sentence ? `${before}${JSON.parse(sentence) as string}` : text;
  } catch {
    return text;
  }
}

/** One provider answers a wrong key with 400, and says so only in words. */
const keyPattern = / API 错误 \(40[13]\)|API_KEY_INVALID|API key not valid/;

/** The words of a failed reply, and whether the user can mend it in the channel's settings. */
export function explainFailure(error: unknown): { text: string; isAboutKey: boolean } {
  // A log that was written by hand may hold anything here.
  const text = typeof error === "string" ? error : JSON.stringify(error);
  return { text, isAboutKey: keyPattern.test(text) };
}

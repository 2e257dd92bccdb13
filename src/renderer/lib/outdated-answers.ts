import { desktopAPI } from "./desktop-api";

/** An operation of `desktopAPI` that asks something, or whatever calls one. */
export type Reading = (...parameters: never) => Promise<unknown>;

/** The bridge writes the message's name on its operations. */
const messageOf = (reading: Reading) => (reading as { readonly message?: string }).message;

export const messagesOf = (readings: readonly Reading[]): string[] =>
  readings.flatMap((reading) => messageOf(reading) ?? []);

/** Calls back when something has changed what one of these requests answers, in whichever window; returns the end of it. */
export function onOutdated(messages: readonly string[], reload: () => void): () => void {
  if (messages.length === 0) return () => {};
  return desktopAPI.onAnswersOutdated((outdated) => {
    if (outdated.some((message) => messages.includes(message))) reload();
  });
}

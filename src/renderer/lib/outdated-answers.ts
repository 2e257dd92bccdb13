import { desktopAPI } from "./desktop-api";

/** An operation of `desktopAPI` that asks something, or whatever calls one. */
export type Reading = (...parameters: never) => Promise<unknown>;

/** The bridge writes the message's name on its operations. */
const messageOf = (reading: Reading) => (reading as { readonly message?: string }).message;

/** Calls back when something has changed what one of these operations answers, in whichever window; returns the end of it. */
export function onOutdated(readings: readonly Reading[], reload: () => void): () => void {
  const messages = readings.flatMap((reading) => messageOf(reading) ?? []);
  if (messages.length === 0) return () => {};
  return desktopAPI.onAnswersOutdated((outdated) => {
    if (outdated.some((message) => messages.includes(message))) reload();
  });
}

/** What a new version tells the starter, which waits for it. No file is needed for it: the disk may be full. */
export type TrialNews =
  /** The new version stays, whatever comes. */
  | "window-seen"
  /** Riziro runs already, so nothing is known of this version yet. */
  | "handed-over";

/** If it fails now, the version before takes its place and tells the person. */
export const isOnTrial = (): boolean => process.connected;

export async function tellStarter(news: TrialNews): Promise<void> {
  if (!isOnTrial()) return;
  await new Promise((resolve) => process.send!(news, resolve));
  if (process.connected) process.disconnect();
}

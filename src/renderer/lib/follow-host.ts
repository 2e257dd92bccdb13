import { onOutdated, type Reading } from "./outdated-answers";

interface HostValue<Value> {
  load(): Promise<Value>;
  /** What `load` asks, when it is no operation of `desktopAPI` itself: it is read again when such an answer is outdated. */
  asks?: readonly Reading[];
  /**
   * Subscribes to the push that brings every new value; or only says that there is one: then `reload` gets it; or brings a part
   * of it: `adjust` puts that in, unless an answer is still to come that may be older.
   */
  subscribe?(take: (value: Value) => void, reload: () => void, adjust: (change: () => void) => void): () => void;
  take(value: Value): void;
  /** A Core may have it: after a new connection to that, changes may have gone unheard. */
  isOfSession?: true;
  /** Begins the line in the log when loading fails. */
  name: string;
  /** Takes the failure instead of the log, unless something newer has come. */
  failed?(error: unknown): void;
}

const followers = new Set<(hasSameSessions: boolean) => void>();

/**
 * There is a new connection to whoever serves the window: what could not be read, or heard of, is read now. Another Core knows
 * nothing of the sessions that are still shown for a moment.
 */
export const readWhatIsMissing = ({ hasSameSessions }: { hasSameSessions: boolean }): void =>
  followers.forEach((readIfMissing) => readIfMissing(hasSameSessions));

/**
 * Loads a value from the host and follows its changes; returns the end of it. An answer that a push has overtaken is
 * older than what the page already shows, so it is dropped. What an interrupted line may have lost is loaded again.
 */
export function followHost<Value>(followed: HostValue<Value>): () => void {
  const { load, asks = [], subscribe, take, name, failed, isOfSession } = followed;
  let newest = 0;
  let isMissing = false;
  let isReading = false;

  const reload = () => {
    const current = ++newest;
    isReading = true;
    load().then(
      (value) => {
        if (current !== newest) return;
        isMissing = isReading = false;
        take(value);
      },
      (error: unknown) => {
        isMissing = current === newest;
        if (isMissing) isReading = false;
        if (!failed) console.error(`[${name}] 加载失败:`, error);
        else if (isMissing) failed(error);
      },
    );
  };
  const takePushed = (value: Value) => {
    newest++;
    isMissing = isReading = false;
    take(value);
  };
  const adjust = (change: () => void) => (isReading || isMissing ? reload() : change());
  const releases = [subscribe?.(takePushed, reload, adjust), onOutdated([load, ...asks], reload)];
  const onLine = ({ detail }: WindowEventMap["riziro:line"]) => {
    if (detail.connected && (isMissing || !detail.isComplete)) reload();
  };
  const readIfMissing = (hasSameSessions: boolean) => void ((isOfSession ? hasSameSessions : isMissing) && reload());
  window.addEventListener("riziro:line", onLine);
  followers.add(readIfMissing);
  reload();

  return () => {
    newest++;
    for (const release of releases) release?.();
    followers.delete(readIfMissing);
    window.removeEventListener("riziro:line", onLine);
  };
}

import { flushSync } from "react-dom";
import { isEditable } from "../../lib/focusable";
import { isStillAt, notePlace, type NotedPlace } from "../../lib/hands";
import { holdKeysUntilNoticed } from "../../lib/keys-without-place";
import { writeAhead } from "../../lib/write-ahead";
import type { Store } from "../core-target/core-target-atoms";
import { focusHome } from "../keys/navigation/marks";
import { appModeAtom } from "../tabs/tab-atoms";
import type { SessionType } from "../tabs/tab-record";
import { frontSessionIdAtom } from "../tabs/work-surfaces";
import { draftsAtoms } from "./session-atoms";

interface Home {
  type: SessionType;
  sessionId: string;
}

type Open = (place: NotedPlace) => Promise<Home | undefined>;

/**
 * For a press that leads to a session, which takes a moment. Whoever writes on at once writes there. When there is none in
 * the end, the words are kept in the one that is in front, and no key does anything with them before they were seen there.
 */
export async function writeOnIn(store: Store, open: Open): Promise<void> {
  const place = notePlace();
  const handOver = writeAhead("正在打开会话");
  let home: Home | undefined;
  const goOn = (words: string, hadFocus: boolean) => {
    const { type, sessionId } = home ?? { type: store.get(appModeAtom), sessionId: store.get(frontSessionIdAtom) };
    if (words && sessionId) {
      const draft = store.get(draftsAtoms[type]).get(sessionId) ?? "";
      flushSync(() => store.set(draftsAtoms[type], (drafts) => new Map([...drafts, [sessionId, draft + words]])));
    }
    // A second click in the list begins a new name there.
    if (!hadFocus && (!isStillAt(place) || isEditable(document.activeElement))) return;
    focusHome();
    if (!home) holdKeysUntilNoticed();
  };
  try {
    home = await open(place);
  } finally {
    requestAnimationFrame(() => void handOver(goOn));
  }
}

/** For a row or a switch: whoever moves through them with the keys keeps the focus there, everybody else writes on. */
export async function writeOnAfterPress(store: Store, open: Open): Promise<void> {
  const isLedByKeys = document.querySelector(":focus-visible") !== null;
  await (isLedByKeys ? open(notePlace()) : writeOnIn(store, open));
}

/** For what leads to another session without saying to which. */
export const toFront =
  (store: Store, lead: (place: NotedPlace) => Promise<void>): Open =>
  async (place) => {
    const before = store.get(frontSessionIdAtom);
    await lead(place);
    const sessionId = store.get(frontSessionIdAtom);
    return sessionId && sessionId !== before ? { type: store.get(appModeAtom), sessionId } : undefined;
  };

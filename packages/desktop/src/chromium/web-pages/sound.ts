/*
 * Works out from media events whether anything in a page is audible, and reports that answer when
 * it flips. `follow` switches the events on, `receive` keeps a table of players current from them,
 * and `muted` takes in a count for each frame; both then let `tell` compare the totals. A new top
 * document empties both tables.
 */
import type { Protocol } from "devtools-protocol";
import { createListeners } from "../../listeners";
import type { DevToolsEvent } from "../../devtools";
import type { WebPagePart } from "../../runtime/web-pages";

/** Tells whether the page can be heard. Sounds that scripts compute themselves are not counted. */
export function createPageSound() {
  const changed = createListeners<[isAudible: boolean]>();
  /** Players by session, and of those that play whether they have sound. */
  const players = new Map<string, { isPlaying: boolean; hasSound: boolean }>();
  /** Of each frame: how many of its players are muted. */
  const muted = new Map<string, number>();
  let isAudible = false;

  // Only totals are compared, since the counts of muted players name no player. Two sounding
  // players with one muted give 2 > 1, audible; with two muted, 2 > 2 is false.
  function tell(): void {
    const playing = [...players.values()].filter(({ isPlaying, hasSound }) => isPlaying && hasSound).length;
    const silent = [...muted.values()].reduce((sum, count) => sum + count, 0);
    const now = playing > silent;
    if (now !== isAudible) changed.call((isAudible = now));
  }

  function change(id: string, patch: { isPlaying?: boolean; hasSound?: boolean }): void {
    // The order of the spreads matters: defaults, then what is known, then the patch. So tracks
    // that are reported before "kPlay" are kept.
    players.set(id, { isPlaying: false, hasSound: false, ...players.get(id), ...patch });
  }

  function hear(id: string, { value }: Protocol.Media.PlayerEvent): void {
    const { event } = JSON.parse(value) as { event?: string };
    if (event === "kPlay") change(id, { isPlaying: true });
    if (event === "kPause" || event === "kEnded") change(id, { isPlaying: false });
    if (event === "kWebMediaPlayerDestroyed") players.delete(id);
  }

  return {
    onChanged: changed.add,
    follow: ({ kind, devtools }: WebPagePart) =>
      kind === "worker" ? Promise.resolve() : devtools.send("Media.enable").catch(() => {}),
    muted(frame: string, count: number): void {
      muted.set(frame, count);
      tell();
    },
    receive({ name, payload }: DevToolsEvent): void {
      if (name === "Media.playerEventsAdded") for (const event of payload.events) hear(payload.playerId, event);
      else if (name === "Media.playerPropertiesChanged") {
        const tracks = payload.properties.find(({ name }) => name === "kAudioTracks");
        // The value is text, so a list without tracks is the string "[]".
        if (tracks) change(payload.playerId, { hasSound: tracks.value !== "[]" });
      } else if (name === "Page.frameNavigated" && !payload.frame.parentId) {
        players.clear();
        muted.clear();
      } else return;
      tell();
    },
  };
}

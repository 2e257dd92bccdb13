/** Tells that the page has another title, and every second that it can be heard. */
export const signsScript = `
  if (window === top) {
    addEventListener("DOMContentLoaded", () => {
      let title = document.title;
      const look = () => {
        if (document.title !== title) tell("titled", {});
        title = document.title;
      };
      if (document.head) new MutationObserver(look).observe(document.head, { subtree: true, childList: true, characterData: true });
    });
  }
  let toldAt = -Infinity;
  addEventListener(
    "timeupdate",
    ({ target: media }) => {
      const isHeard = !media.paused && !media.muted && media.volume > 0 && media.webkitAudioDecodedByteCount > 0;
      if (!isHeard || performance.now() - toldAt < 1_000) return;
      toldAt = performance.now();
      tell("heard", {});
    },
    true,
  );
`;

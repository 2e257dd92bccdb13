/** Tells how many players of the frame play without being heard, because the browser itself counts all that play. */
export const mutedScript = `
  let told = 0;
  const count = () => {
    const isSilent = (player) => !player.paused && (player.muted || player.volume === 0) && player.webkitAudioDecodedByteCount !== 0;
    const count = [...document.querySelectorAll("audio, video")].filter(isSilent).length;
    if (count !== told) tell("muted", { count: (told = count) });
  };
  for (const name of ["playing", "pause", "ended", "volumechange", "emptied"]) {
    addEventListener(name, () => setTimeout(count, 100), { capture: true, passive: true });
  }
`;

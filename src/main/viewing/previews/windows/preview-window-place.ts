import type { Rectangle } from "@riziro/desktop";

/** In the middle of the display, with the conversation still to be seen around it. */
export function placeInMiddle({ x, y, width: roomWide, height: roomHigh }: Rectangle): Rectangle {
  const width = Math.max(640, Math.min(1100, Math.floor(roomWide * 0.88)));
  const height = Math.max(480, Math.min(760, Math.floor(roomHigh * 0.86)));
  return { x: x + Math.round((roomWide - width) / 2), y: y + Math.round((roomHigh - height) / 2), width, height };
}

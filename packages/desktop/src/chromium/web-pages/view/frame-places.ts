import type { ViewArea } from "@riziro/shared/web-view";
import { readNumber } from "./foreign-value";
import type { PageWords } from "./page-words";

interface Point {
  x: number;
  y: number;
}

/**
 * Where in the page the frames lie that have spoken. A frame of another site learns that from nobody; but it tells where
 * in itself it was pressed, and the host knows where in the page that was.
 */
export function createFramePlaces() {
  const corners = new Map<string, Point>();
  const keyOf = ({ sessionId, contextId }: PageWords) => `${sessionId}:${contextId}`;

  return {
    learn(words: PageWords, pressed: Point): void {
      const { x, y } = words.said;
      if (corners.size > 500) corners.clear();
      corners.set(keyOf(words), { x: pressed.x - readNumber(x), y: pressed.y - readNumber(y) });
    },
    /** What a frame says of its own places, in those of the window. */
    areaOf(words: PageWords, zoom: number): ViewArea {
      const corner = corners.get(keyOf(words)) ?? { x: 0, y: 0 };
      const { x, y, width, height } = words.said;
      return {
        x: (corner.x + readNumber(x)) * zoom,
        y: (corner.y + readNumber(y)) * zoom,
        width: readNumber(width) * zoom,
        height: readNumber(height) * zoom,
      };
    },
  };
}

import type { KeyboardEvent } from "react";
import type { Option } from "./option";

/**
 * The place that a key moves to, past what is disabled, and round at either end. Undefined when the key moves nothing
 * or there is nowhere to go.
 */
export function placeAfterKey(options: readonly Option[], from: number, key: string): number | undefined {
  const [start, step] = startAndStep(key, from, options.length);
  if (step === 0) return undefined;
  for (let distance = 1; distance <= options.length; distance++) {
    const place = (start + step * distance + 2 * options.length) % options.length;
    if (!options[place]!.disabled) return place;
  }
  return undefined;
}

function startAndStep(key: string, from: number, count: number): [start: number, step: number] {
  switch (key) {
    case "ArrowDown":
      return [from, 1];
    case "ArrowUp":
      return [from < 0 ? count : from, -1];
    case "Home":
      return [-1, 1];
    case "End":
      return [count, -1];
    default:
      return [from, 0];
  }
}

export const firstPlace = (options: readonly Option[]) => placeAfterKey(options, -1, "Home") ?? -1;

const typingPauseMs = 700;

/** Letters typed in quick succession lead to the option that begins with them; the same letter again to the next. */
export function createTypeahead() {
  let text = "";
  let lastAt = -Infinity;

  return (options: readonly Option[], from: number, { key, timeStamp, ctrlKey, metaKey, altKey }: KeyboardEvent) => {
    if (key.length !== 1 || ctrlKey || metaKey || altKey) return undefined;
    const letter = key.toLowerCase();
    const isNewWord = timeStamp - lastAt > typingPauseMs;
    lastAt = timeStamp;
    text = isNewWord || text === letter ? letter : text + letter;
    const start = text.length === 1 ? from + 1 : Math.max(from, 0);
    for (let distance = 0; distance < options.length; distance++) {
      const place = (start + distance) % options.length;
      const { disabled, label } = options[place]!;
      if (!disabled && label.toLowerCase().startsWith(text)) return place;
    }
    return undefined;
  };
}

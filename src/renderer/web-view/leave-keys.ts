import { hasWritten } from "../lib/hands";
import { holdKeysUntilNoticed } from "../lib/keys-without-place";

/**
 * For a page that is taken from the person. Whoever writes there can look at the keys for long, and go on after any pause:
 * with a password, for example. So the keys have no place until a press gives them one.
 */
export function leaveKeys(view: HTMLElement): void {
  if (!hasWritten() || !view.contains(document.activeElement)) return;
  holdKeysUntilNoticed(undefined, { isForGood: true });
}

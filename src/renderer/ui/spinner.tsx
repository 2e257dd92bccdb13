/*
 * Draws the turning circle of a wait, hidden from screen readers.
 */
import { LoaderCircle } from "lucide-react";

export function Spinner() {
  return <LoaderCircle aria-hidden className="size-5 animate-spin" />;
}

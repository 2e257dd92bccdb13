/** For the editor: every page of a plugin finds `riziro` in its window. */
import type { Riziro } from "./src";

declare global {
  const riziro: Riziro;
}

/** For the editor: every page of a plugin finds `riziro` in its window. What this refuses is a `RiziroPluginError`. */
import type { Riziro, RiziroPluginError as Refusal } from "./src";

declare global {
  const riziro: Riziro;
  type RiziroPluginError = Refusal;
}

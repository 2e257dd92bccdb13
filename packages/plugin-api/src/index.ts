/**
 * What the author of a plugin needs to know, as types. It stands alone: nothing here needs the rest of Riziro.
 *
 * A plugin is a folder (or a ZIP of one) with a `plugin.json`, which `PluginManifest` describes, and the pages it names.
 * Each page finds `riziro` in its window (`page.ts`).
 */
export type * from "./context";
export type * from "./manifest";
export type * from "./operations";
export type * from "./page";

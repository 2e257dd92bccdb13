/**
 * Tests also run under Wine, which is no whole Windows. What it lacks stands here, so that a test can say that it needs it.
 */
import { existsSync } from "node:fs";

const isWine = process.platform === "win32" && existsSync("C:\\windows\\system32\\winecfg.exe");

/** Links are made, and then taken for what they lead to. */
export const knowsLinks = !isWine;
/** Ports are listed, without whoever listens there. */
export const tellsWhoListens = !isWine;

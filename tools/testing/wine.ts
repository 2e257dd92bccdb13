/**
 * Tests also run under Wine, which is no whole Windows. What it lacks stands here, so that a test can say that it needs it.
 */
import { existsSync } from "node:fs";

const isWine = process.platform === "win32" && existsSync("C:\\windows\\system32\\winecfg.exe");

/** Links are made, and then taken for what they lead to. */
export const knowsLinks = !isWine;
/** A file counts as born when it was last written. */
export const knowsBirthTimes = !isWine;
/** Ports are listed, without whoever listens there. */
export const tellsWhoListens = !isWine;
/** Its program ends at its start. */
export const runsClaude = !isWine;
/** The git there has none of the commands that are scripts, such as `submodule`. */
export const hasWholeGit = !isWine;
/** Its `tar` is missing, which unpacks updates. */
export const hasTar = !isWine;

/** Every file that is opened costs ten times as much: the first turn of an agent loads some thousands. */
export const slowness = isWine ? 10 : 1;

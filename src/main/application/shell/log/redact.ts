import { shortened } from "@riziro/shared";
import { withoutKeys } from "@riziro/shared/secrets";

/** Last line of defence: nothing that looks like a credential reaches the log, whoever wrote the line. */
const CREDENTIALS: [RegExp, string][] = [
  // The whole rest of such a header line.
  [/\b((?:proxy-)?authorization|(?:set-)?cookie)(["']?\s*[:=]\s*)[^\r\n]+/gi, "$1$2***"],
  [/\b(Bearer|Basic)\s+[\w.~+/=-]{8,}/gi, "$1 ***"],
  [
    /((?:api[-_]?key|token|secret|password|passwd|credential)s?["']?\s{0,4}[:=]\s{0,4})("[^"]*"|'[^']*'|[^\s,;}&]+)/gi,
    "$1***",
  ],
];

/** A line is for people to read; whatever is longer is cut before anything is searched in it. */
const MAXIMUM_LENGTH = 8_000;

export function redact(text: string): string {
  const line = withoutKeys(shortened(text, MAXIMUM_LENGTH), "***");
  return CREDENTIALS.reduce((result, [pattern, replacement]) => result.replace(pattern, replacement), line);
}

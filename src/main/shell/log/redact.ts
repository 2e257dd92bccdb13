/** Last line of defence: nothing that looks like a credential reaches the log, whoever wrote the line. */
const CREDENTIALS: [RegExp, string][] = [
  [/\b(Bearer|Basic)\s+[\w.~+/=-]{8,}/gi, "$1 ***"],
  [/\b(sk|pk|rk|xai|ghp|gho|glpat|AIza)[-_]?[\w-]{16,}/g, "$1***"],
  [/\brizir?o(ss|v)\w*[:.][\w+/=]{8,}/g, "***"],
  [
    /(["']?\b[\w-]*(?:api[-_]?key|token|secret|password|passwd|credential|authorization|cookie)s?["']?\s*[:=]\s*)("[^"]*"|'[^']*'|[^\s,;}&]+)/gi,
    "$1***",
  ],
  [/(:\/\/[^/\s:@]+:)[^/\s@]+@/g, "$1***@"],
];

export function redact(text: string): string {
  return CREDENTIALS.reduce((result, [pattern, replacement]) => result.replace(pattern, replacement), text);
}

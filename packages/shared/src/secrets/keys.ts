/**
 * Keys and passwords in a text. Two things give one away: the form that a service has chosen for its keys, or a name in
 * front of it that says what it is. To hide them, every doubt counts; to warn of them, none: documents, hashes and code
 * are full of what only shows where a key belongs.
 */

/** As the services begin them. */
const FORMED =
  /(?<![\w/+-])((?:sk|rk|pk|xai|glpat|xox[a-z])-|(?:sk|rk|pk|gsk|hf|npm|gh[opsur]|github_pat)_|AKIA|ASIA|AKID|LTAI|AIza|eyJ(?=[\w-]+\.eyJ)|riziro(?:ss|v)\d+:)([\w+/=.-]{12,2000})/g;
const PRIVATE_KEY = /(-----BEGIN (?:[A-Z]+ )*PRIVATE KEY(?: BLOCK)?-----(?:\\n|\s)*)([\w+/=\s\\:,.-]{64,10000})/g;
const LOGIN = /(:\/\/[^/\s:@"'`]{1,200}:)([^/\s@"'`]{1,200})(?=@)/g;
const NAME = String.raw`(?<!public[-_]?(?:key)?)(?:api[-_]?key|access[-_]?key|secret|token|passw(?:or)?d|passphrase|credential)`;
const NAMED = new RegExp(
  String.raw`(${NAME}[\w-]{0,20}["']?\s{0,4}[:=]\s{0,4}["']?(?:Bearer |Basic )?|\bauthorization["']?\s{0,4}[:=]\s{0,4}["']?\w{1,20} )([\w+/=.~-]{12,500})(?![\w(.[])`,
  "gi",
);
/** In files of settings, and in what shells print of variables, a short word is a password too. */
const VARIABLE =
  /((?:^|[\s:+>-])[A-Z][A-Z0-9_]{0,60}(?:KEY|TOKEN|SECRET|PASSWORD|PASSWD|PASSPHRASE|CREDENTIALS?)(?:_[A-Z0-9_]{1,60})?=["']?)([^\s"'`$<>(){}\\;,|&]{6,500})(?=["']?(?:\s|$))/gm;

const PLACEHOLDER =
  /x{4}|\*{3}|\.{3}|_{3}|your|example|sample|placeholder|change_?me|replace|dummy|fake|test|demo|redacted|123456|abcdef|passw|secret|foobar|0{6}/i;

/** Drawn by lot, letters and digits take turns. In names and versions they seldom do. */
export const looksDrawn = (text: string, leastTurns = 3) =>
  !PLACEHOLDER.test(text) &&
  new Set(text).size >= Math.min(10, text.length / 2) &&
  (text.match(/\d(?=[a-z])|[a-z](?=\d)/gi)?.length ?? 0) >= leastTurns;

const isWord = (text: string) => /^(true|false|null|none|undefined|\d+)$/i.test(text);
/** A file that holds the key. */
const isPlace = (text: string) => /^[.~]*[\\/]|^[a-z]:|\.\w{2,5}$/i.test(text);

const kinds: readonly [form: RegExp, isKey: (value: string) => boolean][] = [
  [FORMED, (value) => looksDrawn(value, 1)],
  [PRIVATE_KEY, (value) => looksDrawn(value.replace(/\s+/g, ""))],
  [LOGIN, (value) => value.length >= 6 && !PLACEHOLDER.test(value) && !/[\\${}<>]/.test(value)],
  [NAMED, (value) => looksDrawn(value, value.length < 20 ? 2 : 3)],
  [VARIABLE, (value) => !PLACEHOLDER.test(value) && !isWord(value) && !isPlace(value)],
];

/** Models are told less of one call. */
const MOST_READ = 500_000;

/** Whether somebody could sign in with what stands there. */
export function holdsKey(text: string): boolean {
  const read = text.slice(0, MOST_READ);
  return kinds.some(([form, isKey]) => {
    for (const [, , value] of read.matchAll(form)) if (isKey(value!)) return true;
    return false;
  });
}

/** The same text without anything that looks like a key, be it one or not. */
export function withoutKeys(text: string, mark: string): string {
  const afterStart = (_: string, start: string) => start + mark;
  return text.replace(FORMED, mark).replace(PRIVATE_KEY, afterStart).replace(LOGIN, afterStart);
}

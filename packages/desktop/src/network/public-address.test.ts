/*
 * Runs parseHttpUrl over hosts that it must refuse, then over addresses that it must return in
 * their normal form or refuse for their scheme.
 */
import { expect, test } from "vitest";
import { parseHttpUrl } from "./public-address";

test.each([
  "localhost.",
  "a.localhost",
  "printer.local",
  "127.8.0.1",
  "2130706433",
  "0",
  "172.20.1.1",
  "100.64.0.1",
  "ip6-localhost",
  "localhost4",
  "169.254.169.254",
  "[::]",
  "[::1]",
  "[::ffff:10.0.0.1]",
  "[fd00::1]",
  "[fe80::1]",
])("%s is not public", (host) => expect(parseHttpUrl(`http://${host}/`)).toBeUndefined());

test.each([
  ["HTTP://172.32.0.1", "http://172.32.0.1/"],
  ["https://10.example.com/a", "https://10.example.com/a"],
  ["https://[2001:db9::1]", "https://[2001:db9::1]/"],
  ["file:///etc/passwd", undefined],
])("%s is %s", (text, expected) => expect(parseHttpUrl(text)).toBe(expected));

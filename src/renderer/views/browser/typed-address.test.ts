/*
 * Pins down how typed text becomes an address: kept as it is, given http or https, or turned into
 * a search.
 */
import { expect, test } from "vitest";
import { normalizeBrowserInput } from "./typed-address";

// 172.32 lies just past the private block 172.16 to 172.31, so it gets https where 192.168 gets
// http.
test.each([
  ["  ", ""],
  ["HTTPS://Example.test/A", "HTTPS://Example.test/A"],
  ["localhost:3000/shop?x=1", "http://localhost:3000/shop?x=1"],
  ["192.168.1.5", "http://192.168.1.5"],
  ["172.32.0.1", "https://172.32.0.1"],
  ["[::1]:8080/", "http://[::1]:8080/"],
  ["drucker.local/status", "http://drucker.local/status"],
  ["example.test/路径?q=a b", "https://search.test/search?q=example.test%2F%E8%B7%AF%E5%BE%84%3Fq%3Da%20b"],
  ["example.test/路径?q=1", "https://example.test/路径?q=1"],
  ["天气", "https://search.test/search?q=%E5%A4%A9%E6%B0%94"],
  ["localhosting", "https://search.test/search?q=localhosting"],
])("%j opens %j", (typed, opened) => {
  expect(normalizeBrowserInput(typed, "https://search.test/search")).toBe(opened);
});

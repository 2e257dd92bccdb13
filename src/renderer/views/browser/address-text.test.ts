/*
 * Checks the two pure functions of address-text with tables of input and expected text, one test
 * per row. No service is asked; the search address is a fixed argument.
 */
import { expect, test } from "vitest";
import { normalizeBrowserInput, readableAddress } from "./address-text";

test.each([
  ["  ", ""],
  ["HTTPS://Example.test/A", "HTTPS://Example.test/A"],
  ["file:///home/li/秘密.txt", "file:///home/li/秘密.txt"],
  ["localhost:3000/shop?x=1", "http://localhost:3000/shop?x=1"],
  ["192.168.1.5", "http://192.168.1.5"],
  ["172.32.0.1", "https://172.32.0.1"],
  ["[::1]:8080/", "http://[::1]:8080/"],
  ["drucker.local/status", "http://drucker.local/status"],
  ["example.test/路径?q=a b", "https://search.test/search?q=example.test%2F%E8%B7%AF%E5%BE%84%3Fq%3Da%20b"],
  ["example.test/路径?q=1", "https://example.test/路径?q=1"],
  ["baidu。com", "https://baidu.com"],
  ["localhost：3000／shop", "http://localhost:3000/shop"],
  ["你好。世界", "https://search.test/search?q=%E4%BD%A0%E5%A5%BD%E3%80%82%E4%B8%96%E7%95%8C"],
  ["天气", "https://search.test/search?q=%E5%A4%A9%E6%B0%94"],
  ["localhosting", "https://search.test/search?q=localhosting"],
])("%j opens %j", (typed, opened) => {
  expect(normalizeBrowserInput(typed, "https://search.test/search")).toBe(opened);
});

// Escapes below %80, such as %20 and %26, stay as they are. The second row holds a sign that turns
// the direction of text, the third bytes that are not valid UTF-8.
test.each([
  ["https://a.test/%E8%8C%B6?q=%E8%8C%B6%20%26", "https://a.test/茶?q=茶%20%26"],
  ["https://a.test/%E2%80%AEgpj.exe", "https://a.test/%E2%80%AEgpj.exe"],
  ["https://a.test/%B2%E8", "https://a.test/%B2%E8"],
])("%j reads %j", (address, read) => {
  expect(readableAddress(address)).toBe(read);
});

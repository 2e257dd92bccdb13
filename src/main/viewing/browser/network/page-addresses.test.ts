import { hostname } from "node:os";
import { expect, test } from "vitest";
import { checkPartOfPage, isLocalOrPrivateHost, readPageAddress } from "./page-addresses";

test.each([
  ["example.com", "https://example.com/"],
  [" localhost:3000 ", "http://localhost:3000/"],
  ["192.168.1.5/x", "http://192.168.1.5/x"],
  ["//example.com/a", "https://example.com/a"],
  ["//127.0.0.1/a", "http://127.0.0.1/a"],
  ["example.com:8443", "https://example.com:8443/"],
  ["fd.example.com", "https://fd.example.com/"],
  ["", "浏览器地址不能为空。"],
  ["a b", "浏览器地址无效。请输入公共域名或完整的 HTTP/HTTPS URL。"],
  ["file:///etc/passwd", "受管浏览器不允许此 URL 协议。"],
  ["chrome://settings", "受管浏览器不允许此 URL 协议。"],
  ["view-source:http://localhost/", "受管浏览器不允许此 URL 协议。"],
  ["https://user:secret@example.com", "受管浏览器不允许访问带认证信息的 URL。"],
])("%o is the page %s", (typed, expected) => {
  if (expected.endsWith("。")) expect(() => readPageAddress(typed)).toThrow(expected);
  else expect(readPageAddress(typed).href).toBe(expected);
});

test.each([
  "localhost",
  "localhost.",
  "a.LOCALHOST",
  "printer.local",
  "127.8.0.1",
  "2130706433",
  "0x7f.1",
  "0",
  "172.31.1.1",
  "100.64.0.1",
  "100.127.1.1",
  "localhost.localdomain",
  "ip6-localhost",
  hostname(),
  "169.254.169.254",
  "224.0.0.1",
  "[::]",
  "[::1]",
  "[::ffff:8.8.8.8]",
  "[fd00::1]",
  "[fe80::1]",
  "[ff02::1]",
])("%s is not public", (host) => expect(isLocalOrPrivateHost(new URL(`http://${host}`).hostname)).toBe(true));

test.each(["example.com", "notlocalhost", "fd00.example", "172.32.0.1", "100.128.0.1", "198.18.0.1", "[2001:db8::1]"])(
  "%s is public",
  (host) => expect(isLocalOrPrivateHost(new URL(`http://${host}`).hostname)).toBe(false),
);

test.each([
  ["https://a.example/", "http://127.0.0.1:8080/a.js", "公网页面不得访问本机或私网子资源。"],
  ["http://localhost:3000/", "http://127.0.0.1:8080/a.js", undefined],
  ["http://localhost:3000/", "ftp://a.example/", "受管浏览器不允许此子资源协议。"],
  ["https://a.example/", "wss://b.example/", undefined],
  [undefined, "ws://10.0.0.1/", "无法确认顶层页面时，不允许加载本机或私网子资源。"],
  [undefined, "https://b.example/", undefined],
  ["https://a.example/", "https://me@b.example/", "受管浏览器不允许此子资源协议或认证信息。"],
])("under %s %s is refused with %s", (top, address, fault) => {
  const check = () => checkPartOfPage(address, top);
  if (fault) expect(check).toThrow(fault);
  else expect(check).not.toThrow();
});

import { expect, test } from "vitest";
import { readProxyAddress, withoutProxyLogin, withoutProxyPassword } from "./proxy-address";

test.each([
  [" http://127.0.0.1:7890 ", "http://127.0.0.1:7890", "http://127.0.0.1:7890"],
  ["127.0.0.1:7890", "http://127.0.0.1:7890", "http://127.0.0.1:7890"],
  ["SOCKS5://[::1]:1080/", "SOCKS5://[::1]:1080/", "SOCKS5://[::1]:1080/"],
  ["me:p@ss:1@proxy.example.com", "http://me:p@ss:1@proxy.example.com", "http://me@proxy.example.com"],
  ["https://me@proxy.example.com:443", "https://me@proxy.example.com:443", "https://me@proxy.example.com:443"],
])("%o is the proxy %s, shown as %s", (typed, address, shown) => {
  expect(readProxyAddress(typed)).toEqual({ address });
  for (const text of [address, typed]) {
    expect(withoutProxyPassword(text)).not.toContain("p@ss");
    expect(withoutProxyLogin(text)).not.toContain("@");
  }
  expect(withoutProxyPassword(address)).toBe(shown);
});

test.each(["  ", "ftp://127.0.0.1", "http://", "127.0.0.1:port", "127.0.0.1:70000", "http://me:a/b@proxy"])(
  "%o is refused",
  (typed) => {
    expect(readProxyAddress(typed)).toEqual({ fault: expect.stringContaining("请填写") as string });
  },
);

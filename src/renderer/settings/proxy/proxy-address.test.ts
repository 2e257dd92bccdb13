import { expect, test } from "vitest";
import { readProxyAddress } from "./proxy-address";

test.each([
  [" http://127.0.0.1:7890 ", "http://127.0.0.1:7890"],
  ["127.0.0.1:7890", "http://127.0.0.1:7890"],
  ["localhost:7890", "http://localhost:7890"],
  ["https://user:word@proxy.example.com", "https://user:word@proxy.example.com"],
])("%o is the address %s", (typed, address) => {
  expect(readProxyAddress(typed)).toEqual({ address });
});

test.each([
  ["  ", "请填写代理地址"],
  ["socks5://127.0.0.1:1080", "不支持 SOCKS"],
  ["ftp://127.0.0.1", "完整的地址"],
  ["http://", "完整的地址"],
  ["127.0.0.1:port", "完整的地址"],
])("%o is refused", (typed, fault) => {
  expect(readProxyAddress(typed)).toEqual({ fault: expect.stringContaining(fault) });
});

import { expect, test } from "vitest";
import { parsePsDetails, parseWindowsDetails } from "./process-details";

test("on macOS the ports come from lsof, whatever the address", () => {
  const listing = "  501 Sun Mar  1 10:00:20 2026     node  server.js\n 5010 Sun Mar  1 10:00:21 2026     sleep\n";
  expect(parsePsDetails(listing, "p501\nf23\nn*:3000\nf24\nn[::1]:5173\nf25\nn127.0.0.1:3000\n")).toEqual([
    { pid: 501, command: "node  server.js", startTime: +new Date(2026, 2, 1, 10, 0, 20), ports: [3000, 5173] },
    { pid: 5010, command: "sleep", startTime: +new Date(2026, 2, 1, 10, 0, 21), ports: [] },
  ]);
});

test("on Windows a listener is known in any language, and a connection is none", () => {
  const created = "2026-03-01T10:00:20.1230000+08:00";
  const netstat = [
    "  协议  本地地址          外部地址        状态           PID",
    "  TCP    0.0.0.0:3000           0.0.0.0:0              LISTENING       20",
    "  TCP    [::1]:5173             [::]:0                 ABHÖREN         20",
    "  TCP    127.0.0.1:50412        127.0.0.1:3000         ESTABLISHED     20",
    "  TCP    0.0.0.0:135            0.0.0.0:0              LISTENING       200",
    "  UDP    0.0.0.0:5353           *:*                                    20",
  ];
  expect(
    parseWindowsDetails(`20 ${created} "C:\\node.exe" 服务.js\r\n30 ${created} \r\n`, netstat.join("\r\n")),
  ).toEqual([
    { pid: 20, command: '"C:\\node.exe" 服务.js', startTime: Date.parse(created), ports: [3000, 5173] },
    { pid: 30, command: "", startTime: Date.parse(created), ports: [] },
  ]);
});

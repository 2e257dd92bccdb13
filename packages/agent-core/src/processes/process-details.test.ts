/*
 * Parses one listing of each kind: port 3000, open on two addresses, must appear once, and 5010
 * must not receive the ports of 501, whose digits it begins with.
 */
import { expect, test } from "vitest";
import { parsePsDetails } from "./process-details";

test("on macOS the ports come from lsof, whatever the address", () => {
  const listing = "  501 Sun Mar  1 10:00:20 2026     node  server.js\n 5010 Sun Mar  1 10:00:21 2026     sleep\n";
  expect(parsePsDetails(listing, "p501\nf23\nn*:3000\nf24\nn[::1]:5173\nf25\nn127.0.0.1:3000\n")).toEqual([
    { pid: 501, command: "node  server.js", startTime: +new Date(2026, 2, 1, 10, 0, 20), ports: [3000, 5173] },
    { pid: 5010, command: "sleep", startTime: +new Date(2026, 2, 1, 10, 0, 21), ports: [] },
  ]);
});

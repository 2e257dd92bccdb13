/*
 * Checks three separate parts of the tunnel: how the client restarts a program that ends, which
 * archive entries are refused, and which settings are refused. The first test runs a real process
 * and waits for the client's state to change. The other two are tables of single faults, each
 * matched with the message it must cause.
 */
import { startProcess } from "@riziro/desktop/processes";
import { expect, test, vi } from "vitest";
import { checkArchiveEntry } from "./archive";
import { createTunnelClient } from "./client";
import { validateTunnelSettings } from "./settings";

test("a program that ends by itself is started three times more, and then no more", async () => {
  let shown: string | null = null;
  const client = createTunnelClient(startProcess, () => (shown = client.state().error));
  // Node itself plays the program and exits with code 1 at once, so each of the restarts fails
  // too.
  await client.start(process.execPath, ["-e", "process.exit(1)"]);
  await vi.waitUntil(() => client.state().error);
  expect(shown).toBe(client.state().error);
  expect(client.state()).toMatchObject({
    running: false,
    error: "FRP 重试已用尽，请检查配置后重新启动",
    log: ["1/3", "2/3", "3/3"].map((count) => `frpc 意外退出，重试 ${count}`),
  });
  expect(client.isBusy()).toBe(false);
  // Stopping also clears the error that was left after the last try.
  await client.stop();
  expect(client.state().error).toBe(null);
});

test.each([
  ["/etc/passwd", "File", 1],
  ["frp/../../x", "File", 1],
  ["C:/x", "File", 1],
  ["frp\\x", "File", 1],
  ["frp/link", "SymbolicLink", 0],
  ["frp/large", "File", 67_108_865],
])("an archive with %s (%s, %i bytes) is refused", (path, type, size) => {
  expect(() => checkArchiveEntry(path, type, size)).toThrow("归档包含不安全路径");
});

/**
 * Valid as it stands. The spaces around the address are there to show that it is trimmed.
 */
const sound = {
  serverAddr: " 203.0.113.7 ",
  serverPort: 7000,
  remotePort: 7001,
  authToken: "",
  serverVersion: "0.71.0",
  startOnLaunch: false,
  trustedCaFile: "",
};
test.each([
  [{ serverAddr: "a b" }, "FRP 服务器地址格式无效"],
  [{ serverPort: 80 }, "FRP 控制端口必须为"],
  [{ remotePort: 7000 }, "控制端口和映射端口不能相同"],
  [{ authToken: "a\nb" }, "FRP Token 格式无效"],
  [{ serverVersion: "1.0.0" }, "frps 固定版本格式无效"],
  [{ serverAddr: "frp.example.com" }, "无域名模式的服务器地址必须是"],
])("settings with %o are refused", (changes, refusal) => {
  // The unchanged settings must pass first, so that the refusal below can only come from the one
  // change.
  expect(validateTunnelSettings(sound)).toMatchObject({ serverAddr: "203.0.113.7", publicMode: "pinned" });
  expect(() => validateTunnelSettings({ ...sound, ...changes })).toThrow(refusal);
});

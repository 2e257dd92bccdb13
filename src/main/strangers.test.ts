/*
 * Starts three local servers, one per test, and opens 200 connections to each that never send
 * anything. Exactly 72 of them have to be closed, so 128 may stay. Each entry of the table starts
 * its server, registers the cleanup with the running test and returns the port for the shared test
 * body.
 */
import { mkdtemp, readFile } from "node:fs/promises";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "../../tools/testing/remove-folder";
import { openKeyRelay } from "./agents/runtimes/claude/key-relay";
import { startDebugChannel } from "./application/shell/debug-channel";
import { startTaskServer } from "./outside/task-service/http/server";

/** Each listener answers its port. */
const listeners: Record<string, () => Promise<string | number>> = {
  async "a runtime's relay"() {
    const credentials = { provider: "anthropic", baseUrl: "", apiKey: "key" };
    const allowance = { spend() {}, reachedLimit: () => undefined };
    const relay = await openKeyRelay({ credentials, allowance }, "1.0", new AbortController().signal);
    onTestFinished(relay.close);
    return new URL(relay.url).port;
  },
  async "the task service"() {
    // Port 0 lets the system choose a free one. The cast leaves out the other ports, which holds
    // while silent connections make the server use none of them.
    const ports = { port: 0, authenticate: () => undefined } as unknown as Parameters<typeof startTaskServer>[0];
    const server = await startTaskServer(ports);
    onTestFinished(server.close);
    return server.address.split(":")[1]!;
  },
  async "the way for developers"() {
    const configDir = await mkdtemp(join(tmpdir(), "riziro-strangers-"));
    vi.spyOn(console, "info").mockImplementation(() => {});
    const channel = await startDebugChannel({ configDir });
    onTestFinished(async () => {
      channel.close();
      await removeFolder(configDir);
    });
    return (JSON.parse(await readFile(join(configDir, "debug-channel.json"), "utf8")) as { port: number }).port;
  },
};

test.each(Object.entries(listeners))("%s keeps no crowd of silent connections", async (_, listen) => {
  const port = Number(await listen());
  // Without a listener for errors, a connection reset by the server would throw and fail the test.
  const crowd = Array.from({ length: 200 }, () => connect(port, "127.0.0.1").on("error", () => {}));
  onTestFinished(() => crowd.forEach((socket) => socket.destroy()));
  // The closing arrives bit by bit, so the count is tried again until it is right.
  await vi.waitFor(() => expect(crowd.filter(({ closed }) => closed)).toHaveLength(200 - 128));
});

/*
 * Puts the desktop in front of a loopback server that introduces itself correctly as a Core but
 * answers everything else with a shape no page knows. The server is added and selected through the
 * page's own API. The test passes when the button back to this computer can still be clicked and
 * the switcher names Desktop again.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { CORE_PROTOCOL_VERSION, type FrameToCore } from "@riziro/shared/core";
import { WebSocketServer } from "ws";
import { provideKeychain } from "../tools/testing/keychain";
import { sendJson, startLoopbackServer } from "../tools/testing/loopback-server";
import { test } from "./frame/test";

test("from a Core whose answers no page can show, a person gets back to their own data", async ({
  startRiziro,
  onTestFinished,
}) => {
  const who = {
    protocolVersion: CORE_PROTOCOL_VERSION,
    version: "9.0.0",
    coreId: "garbled",
    capabilities: ["planning"],
  };
  // Only /identity gets a well-formed answer, with the protocol version the program itself uses,
  // so the mismatch lies in the data and not in the handshake.
  const core = await startLoopbackServer((request, response) =>
    sendJson(response, 200, request.url === "/identity" ? who : { result: [{ nobody: "knows this" }] }),
  );
  onTestFinished(core.close);
  // Each message gets a success under its own commandId, so a command is not left waiting for its
  // result.
  new WebSocketServer({ server: core.server }).on("connection", (line) =>
    line.on("message", (data: Buffer) => {
      const { commandId } = JSON.parse(data.toString()) as FrameToCore & { commandId?: string };
      line.send(JSON.stringify({ kind: "command_result", commandId, ok: true, data: { requiresSnapshot: false } }));
    }),
  );
  const keychain = mkdtempSync(path.join(tmpdir(), "riziro-keychain-"));
  const riziro = await startRiziro({ environment: { PATH: provideKeychain(keychain) } });
  const page = await riziro.mainWindow();
  await page.evaluate(async (baseUrl) => {
    const { id } = await window.desktopAPI.addCoreTarget({ name: "别的版本", baseUrl, token: "t0ken" });
    await window.desktopAPI.selectCoreTarget(id);
  }, core.url);
  await page.getByRole("button", { name: "切回本机" }).click();
  await page.getByRole("button", { name: "当前内核：Desktop" }).waitFor();
});

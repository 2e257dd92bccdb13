/*
 * Holds the assembled host against two catalogues kept elsewhere: the messages that pages may send
 * and the tools that presets may switch off. The first test wires a whole host on a fresh folder
 * and asks its desktop for the handled names, while the second only reads source text. Both expect
 * an empty list, so a failure prints the names that are missing.
 */
import { mkdtempSync, readdirSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { messageCatalog } from "@riziro/shared/messages";
import { TOOL_GROUPS } from "@riziro/shared/product-tools";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { removeFolder } from "../../tools/testing/remove-folder";
import { trialGround } from "../../tools/testing/trial-ground";
import { createHost } from "./app";

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "riziro-host-"));
  vi.spyOn(console, "info").mockImplementation(() => {});
});
afterEach(async () => {
  vi.restoreAllMocks();
  await removeFolder(root);
});

/**
 * The host is wired but not started, so handlers have to be registered by the wiring itself.
 */
function hostOn(desktop = createMemoryDesktop()) {
  return { desktop, host: createHost({ ground: trialGround(root), desktop }) };
}

test("every message that a page can send has a handler", () => {
  const { desktop } = hostOn();
  const handled = new Set(desktop.messages.handledNames());
  const sent = Object.entries(messageCatalog)
    .filter(([, row]) => row.kind === "request" || row.kind === "notice" || row.kind === "sync")
    .map(([name]) => name);

  expect(sent.filter((name) => !handled.has(name))).toEqual([]);
});

test("every tool that a preset can switch off is defined", () => {
  // Only sources that mention `defineAgentTool` count, tests left out, so a name quoted elsewhere
  // proves nothing.
  const defining = readdirSync(import.meta.dirname, { recursive: true, encoding: "utf8" })
    .filter((path) => /^(?!.*\.test\.ts$).*\.ts$/.test(path))
    .map((path) => readFileSync(join(import.meta.dirname, path), "utf8"))
    .filter((source) => source.includes("defineAgentTool"))
    .join("\n");
  const named = TOOL_GROUPS.flatMap(({ tools }) => tools.map(({ name }): string => name));
  // With its quotes a name cannot pass as part of a longer one.
  expect(named.filter((name) => !defining.includes(`"${name}"`))).toEqual([]);
});

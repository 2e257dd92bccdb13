/*
 * Sets up approvals against a disposable home on the real disk, so that paths, links and folders
 * are resolved as in earnest. A test starts a host, opens runs on it with a permission mode, and
 * sends calls through a run to learn whether they are allowed, denied or waiting for an answer.
 * The runs of one host share its grants, its events and the flag that secrets are known, so what
 * one run does can change the outcome in a later one.
 */
import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { AgentTool, ToolEffect, ToolInput } from "@riziro/agent-core/contract";
import type { ApprovalEvent } from "@riziro/shared/messages";
import type { PermissionMode } from "@riziro/shared/permissions";
import { BUILTIN_AGENT_PRESETS, buildAgentPresetPolicy, type AgentPreset } from "@riziro/shared/presets";
import type { AgentGrant } from "@riziro/shared/sessions";
import { onTestFinished, vi } from "vitest";
import * as z from "zod";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { createApprovals, type RunToGuard } from ".";

export function fileAt(path: string, content = ""): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  return path;
}

export function toolThat(effect: ToolEffect | undefined, name: string, server = "own"): AgentTool {
  return { server, name, effect, description: "", input: z.object({}), run: () => Promise.reject(new Error()) };
}

/** One for each effect that a tool can have. */
const offered = [
  toolThat("reads", "read"),
  toolThat({ reads: "filePath" }, "read_file"),
  toolThat("browses", "browse"),
  toolThat("interacts", "click"),
  toolThat("delegates", "delegate"),
  toolThat("remembers", "remember"),
  toolThat("schedules", "schedule"),
  toolThat("deletes", "delete"),
  toolThat("acts", "act"),
  toolThat(undefined, "say_nothing"),
];

/** A home with keys in it, a session's folder below the configuration root, and a page. */
export function startTestApprovals() {
  // The system's temporary folder can itself lie behind a link, as on macOS, so the path is
  // resolved once here and paths built from it compare equal to resolved ones.
  const homeDir = realpathSync(mkdtempSync(join(tmpdir(), "riziro-approvals-")));
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  onTestFinished(async () => {
    vi.restoreAllMocks();
    await removeFolder(homeDir);
  });
  const configDir = join(homeDir, ".riziro");
  const cwd = join(configDir, "agent-workspaces/default/sessions/one");
  const planDirectory = join(cwd, ".context/plan");
  mkdirSync(planDirectory, { recursive: true });
  for (const name of [".ssh/id_rsa", ".riziro/channels.json", ".riziro/channels.json.bak", "work/a.txt"]) {
    fileAt(join(homeDir, name));
  }
  fileAt(join(cwd, "src/a.ts"));

  const events: ApprovalEvent[] = [];
  // Replaced by every call, so an emitted request wakes the newest call alone.
  let onRequest = () => {};
  const storeMode = vi.fn();
  const proxy = { hasPassword: false };
  // Goes from false to true and never back, so a test that needs secrets to be unread again has to
  // start another host.
  let areKnown = false;
  const grants = new Map<string, readonly AgentGrant[]>();
  const approvals = createApprovals({
    configDir,
    homeDir,
    storeMode,
    grants: { of: (id) => grants.get(id) ?? [], store: (id, given) => void grants.set(id, given) },
    environmentHoldsSecret: async () => proxy.hasPassword,
    emit(_, event) {
      events.push(event);
      if ("request" in event) onRequest();
    },
  });

  approvals.connectCaptures({
    // One file with `unkept` anywhere in its path makes the whole set impossible to bring back.
    canBringBack: async (_, files) => !files.some((file) => file.includes("unkept")),
    changesOf: async () =>
      ["src/a.ts", "src/hooks/a.ts"].map((name) => ({ path: join(cwd, name), kind: "created", at: 0 })),
  });

  function run(
    mode: PermissionMode,
    { preset: own, ...more }: Partial<RunToGuard> & { preset?: Partial<AgentPreset> } = {},
  ) {
    const ledger: string[] = [];
    const preset = { ...BUILTIN_AGENT_PRESETS[0]!, ...own };
    const policy = buildAgentPresetPolicy(preset, { presetId: preset.id, presetScope: "builtin-meta" });
    // `more` is spread last, so a test can replace the session, the folder or another field given
    // here.
    const guard = approvals.guard({
      sessionId: "one",
      runId: "run",
      cwd,
      planDirectory,
      policy: { ...policy, permissionMode: mode },
      secrets: { areKnown: () => areKnown, areRead: () => void (areKnown = true) },
      ledger: { wait: (id) => ledger.push(`wait ${id}`), resume: (id) => ledger.push(`resume ${id}`) },
      ...more,
    });
    guard.offer(offered);

    /** Resolves once the call is decided or waits. */
    async function call(toolName: string, input: ToolInput, signal = new AbortController().signal) {
      // Put in place before the guard is asked, since a request emitted at once would otherwise be
      // missed and the race below would never settle.
      const asked = new Promise<"ask">((resolve) => (onRequest = () => resolve("ask")));
      const decision = guard.canUseTool(toolName, input, { toolUseId: "use", signal });
      const outcome = await Promise.race([asked, decision.then(({ behavior }) => behavior)]);
      // Looks through the events of the whole host, so after a call that is allowed at once this
      // is still an earlier call's request, if there was one.
      const request = events.findLast((event) => "request" in event)?.request;
      return {
        outcome,
        decision,
        request,
        ids: { requestId: request?.requestId ?? "", sessionId: "one", runId: "run" },
      };
    }
    return { guard, ledger, call };
  }

  return { homeDir, cwd, approvals, events, storeMode, proxy, run };
}

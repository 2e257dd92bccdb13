/*
 * Starts the host's real wiring on a temporary folder and an in-memory desktop, and gives tests a
 * page through which they call the handlers as a window would. Base, services, chat, sessions and
 * agent setup are wired in that order, since each takes what came before. Small builders for files
 * and agent messages complete it.
 */
import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { endMoment } from "@riziro/storage/files";
import { layoutOf } from "@riziro/storage/root";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { onTestFinished, vi } from "vitest";
import { removeFolder } from "../../../tools/testing/remove-folder";
import { trialGround } from "../../../tools/testing/trial-ground";
import type { SessionOwner } from "../agents/runs";
import { wireAgentSetup } from "./agent-setup";
import { wireBase } from "./base";
import { wireChat } from "./chat";
import { wireServices } from "./services";
import { wireSessions } from "./sessions";

function temporaryRoot(): string {
  // The system's temporary folder can itself be a link, as on macOS. With the real path, paths
  // that the host has resolved compare equal to those a test builds from the root.
  const root = realpathSync(mkdtempSync(join(tmpdir(), "riziro-sessions-")));
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // Vitest runs these hooks in reverse order, so the sessions, whose hook is registered later, are
  // flushed and closed before their folder is removed.
  onTestFinished(async () => {
    vi.restoreAllMocks();
    await removeFolder(root);
  });
  return root;
}

/** Sessions and presets as the host joins them, with a page. The root of an earlier start makes it a restart. */
export async function startTestSessions(root = temporaryRoot()) {
  // With a root passed in, the default is not evaluated: console mocks and removal of the folder
  // remain with the start that made it.
  const layout = layoutOf(root);
  const desktop = createMemoryDesktop();
  const base = wireBase(trialGround(root), desktop);
  const services = wireServices(base);
  const chat = wireChat({ ...base, services });
  const sessions = wireSessions({ ...base, services, chat });
  const builtDirectory = join(root, "program");
  const setup = wireAgentSetup({ ...base, builtDirectory, services, sessions });
  const { presets, memory, skills, connectAutomations } = setup;
  // Automations are not wired here, so an empty list and a mock take their place.
  connectAutomations({ listAutomations: () => [], rebindAutomation: vi.fn() });
  const { page } = await desktop.windows.open({ address: "app:///" });
  onTestFinished(async () => {
    // Writes still waiting get up to the given time before the sessions are closed.
    await sessions.flush(5000);
    await sessions.close();
  });

  const defaultWorkspace = async () =>
    (await page.call("agent:list-workspaces")).find(({ slug }) => slug === "default")!;
  return {
    root,
    /** For the Skills that ship with the program. */
    builtDirectory,
    layout,
    desktop,
    page,
    conversations: chat.conversations,
    sessions,
    presets,
    memory,
    skills,
    /** A turn has the session until the returned operation is called. */
    beginTurn: (id: string) => sessions.locks.giveToTurn(id, {} as SessionOwner),
    /** Called when all that goes on in a session is to end. */
    onRelease: (release: (id: string) => unknown) => sessions.locks.addTenant({ release }),
    defaultWorkspace,
    // Without a workspace id the session goes into the default workspace, which is looked up at
    // each call.
    newSession: async (title?: string, workspaceId?: string) =>
      page.call("agent:create-session", title, "channel", workspaceId ?? (await defaultWorkspace()).id, "model"),
    pushed: () => page.received("agent:stream:event").map(([{ payload }]) => payload),
  };
}

/** As by another program, which never writes in the middle of what the host does. */
export function fileAt(path: string, content: string | Buffer | object = ""): string {
  mkdirSync(dirname(path), { recursive: true });
  // Text and buffers are written as they are, so a test can write torn JSON; other values are
  // serialized. Without content the file is empty.
  const isWritten = typeof content === "string" || Buffer.isBuffer(content);
  writeFileSync(path, isWritten ? content : JSON.stringify(content));
  endMoment();
  return path;
}

/**
 * The text doubles as the uuid. Two messages with the same text in one session need uuids of their
 * own.
 */
export const prompt = (text: string, uuid = text): SDKMessage => ({
  type: "user",
  uuid,
  message: { content: [{ type: "text", text }] },
});
export const answer = (text: string, uuid = text): SDKMessage => ({
  type: "assistant",
  uuid,
  message: { content: [{ type: "text", text }] },
});
export const toolResult = (content: string, uuid = content): SDKMessage => ({
  type: "user",
  uuid,
  message: { content: [{ type: "tool_result", tool_use_id: "use", content }] },
});

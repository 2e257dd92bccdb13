/**
 * The sessions of a Core. A new one has the channel and model that the person has chosen, as far as the Core still has
 * them.
 */
import type { AgentSessionRecord, Channel } from "@riziro/shared/messages";
import { CoreClientError } from "../connection/requests";
import { callFor } from "./calls";
import type { Ask } from "./form";

type Text = string | undefined;

export const listSessions = async (ask: Ask) =>
  (await ask(callFor("session", ["agent:list-sessions", []]))) as readonly AgentSessionRecord[];

export async function createSession(
  ask: Ask,
  title: Text,
  channelId: Text,
  workspaceId: Text,
  modelId: Text,
  presetId: Text,
): Promise<AgentSessionRecord> {
  const choice = await usableChoice(ask, channelId, modelId);
  // An empty choice adds neither channel nor model to the body.
  const body = { useCoreDefaults: true, title, workspaceId, presetId, ...choice };
  // Only an answer that the way itself is unknown is told as an old Core. Other errors reach the
  // page as they are.
  const created = ask({ route: "createSession", body }).catch((error: unknown) => {
    throw isUnknownWay(error) ? tooOld(error) : error;
  });
  return created as Promise<AgentSessionRecord>;
}

export async function ensureSession(
  ask: Ask,
  workspaceId: string,
  channelId: Text,
  modelId: Text,
): Promise<AgentSessionRecord> {
  const body = { workspaceId, ...(await usableChoice(ask, channelId, modelId)) };
  const ensured = ask({ route: "ensureSession", body }).catch(async (error: unknown) => {
    if (!isUnknownWay(error)) throw error;
    // A Core without this way can still list its sessions, so the first one of the workspace
    // serves. Only when there is none does the person hear that the Core is too old.
    const known = (await listSessions(ask)).find((session) => session.workspaceId === workspaceId);
    if (!known) throw tooOld(error);
    return known;
  });
  return ensured as Promise<AgentSessionRecord>;
}

/**
 * A channel that is gone takes its model with it: both are undefined. If just the model is gone,
 * the channel remains.
 */
async function usableChoice(ask: Ask, channelId: Text, modelId: Text) {
  if (!channelId) return {};
  const asked = ask(callFor("channel-catalog", ["core-target:channels", []]));
  // A failed look at the channels does not stop the new session. The choice then goes along
  // unchecked.
  const channels = (await asked.catch(() => undefined)) as readonly Partial<Channel>[] | undefined;
  if (!channels) return { channelId, modelId };
  // A channel that says nothing of `enabled` counts as enabled, while a model must say so.
  const channel = channels.find(({ id, enabled }) => id === channelId && enabled !== false);
  const model = channel?.models?.find(({ id, enabled }) => id === modelId && enabled);
  return { channelId: channel?.id, modelId: model?.id };
}

/**
 * The status alone is not enough, as other things can be missing with a 404 too. The message is
 * looked at when there is no code.
 */
const isUnknownWay = (error: unknown) =>
  error instanceof CoreClientError && error.status === 404 && (error.code ?? error.message) === "not_found";
const tooOld = (cause: unknown) => new Error("这个 Core 的版本过旧，不能在工作区里新建会话，请先升级 Core", { cause });

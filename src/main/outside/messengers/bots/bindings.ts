/** Which session answers in which chat of a bot. */
import { isRecord } from "@riziro/shared";
import type { ImBindingUpdate, ImChatBinding } from "@riziro/shared/messages";
import { createJsonDocument, fileStamp } from "@riziro/storage/files";
import { normalizeAgentRuntime } from "@riziro/shared/sessions";
import type { MessengersPorts } from "../ports";

/** The `source` of a chat that shows what is done at the computer. */
export const SESSION_MIRROR = "session-mirror";

export interface Bindings {
  get(chatId: string): ImChatBinding | undefined;
  list(): readonly ImChatBinding[];
  /** In the place of the chat's earlier one. */
  put(binding: ImChatBinding): void;
  remove(chatId: string): boolean;
  /** These people no longer own the chats that they have begun. */
  disown(userIds: readonly string[]): void;
  /** The bindings of another computer whose sessions have come along. */
  adopt(packed: unknown): void;
  /** As the person wants it. Undefined when that cannot be: an unknown place, or the session of another chat. */
  update(change: ImBindingUpdate): ImChatBinding | undefined;
}

export function openBindings(path: string, { sessions }: Pick<MessengersPorts, "sessions">): Bindings {
  const document = createJsonDocument<readonly ImChatBinding[]>({
    path,
    parse(stored) {
      if (!Array.isArray(stored)) throw new Error("不是聊天绑定的列表");
      return stored.filter(isBinding);
    },
    initial: () => [],
  });
  /** Chats whose session is gone begin anew with the next message. */
  const read = () =>
    new Map(
      document
        .read()
        .value.filter(({ coreId, sessionId }) => coreId !== undefined || !sessionId || sessions.getSession(sessionId))
        .map((binding) => [binding.chatId, binding]),
    );
  let known: { bindings: Map<string, ImChatBinding>; stamp: string | undefined } | undefined;
  /** Whoever keeps the bot's line writes them. A Core that has this desktop's data reads them for its agents. */
  function all(): Map<string, ImChatBinding> {
    const stamp = fileStamp(path);
    if (!known || known.stamp !== stamp) known = { bindings: read(), stamp };
    return known.bindings;
  }
  function change<Result>(edit: (bindings: Map<string, ImChatBinding>) => Result): Result {
    const bindings = all();
    const result = edit(bindings);
    document.write([...bindings.values()]);
    known = { bindings, stamp: fileStamp(path) };
    return result;
  }

  /** The chat's session may have been moved since. */
  const current = (binding: ImChatBinding): ImChatBinding => ({
    ...binding,
    workspaceId: sessions.getSession(binding.sessionId)?.workspaceId ?? binding.workspaceId,
  });

  return {
    get(chatId) {
      const binding = all().get(chatId);
      return binding && current(binding);
    },
    list: () => [...all().values()].map(current),
    put: (binding) => void change((bindings) => bindings.set(binding.chatId, binding)),
    remove: (chatId) => all().has(chatId) && change((bindings) => bindings.delete(chatId)),
    disown(userIds) {
      const owned = [...all().values()].filter(({ userId }) => userIds.includes(userId));
      if (owned.length === 0) return;
      change((bindings) => owned.forEach((binding) => bindings.set(binding.chatId, { ...binding, userId: "" })));
    },
    adopt(packed) {
      const foreign = (Array.isArray(packed) ? packed : []).filter(isBinding);
      const known = foreign.filter(({ sessionId }) => sessions.getSession(sessionId));
      if (known.length > 0) change((bindings) => known.forEach((binding) => bindings.set(binding.chatId, binding)));
    },
    update({ chatId, workspaceId, sessionId }) {
      const bindings = all();
      const binding = bindings.get(chatId);
      const session = sessionId === undefined ? undefined : sessions.getSession(sessionId);
      const isTaken = [...bindings.values()].some((one) => one.sessionId === sessionId && one.chatId !== chatId);
      // What can be chosen here is of this machine.
      if (!binding || binding.coreId || (sessionId !== undefined && (!session || isTaken))) return undefined;
      if (workspaceId !== undefined && !sessions.getWorkspace(workspaceId)) return undefined;
      const isElsewhere =
        workspaceId !== undefined && workspaceId !== sessions.getSession(binding.sessionId)?.workspaceId;
      const changed: ImChatBinding = {
        ...binding,
        ...(workspaceId !== undefined && { workspaceId }),
        // The next message begins one there.
        ...(isElsewhere && { sessionId: "" }),
        ...(session && { sessionId: session.id, agentRuntime: normalizeAgentRuntime(session.agentRuntime) }),
      };
      change(() => bindings.set(chatId, changed));
      return changed;
    },
  };
}

export const isBinding = (stored: unknown): stored is ImChatBinding =>
  isRecord(stored) && typeof stored.chatId === "string" && typeof stored.sessionId === "string";

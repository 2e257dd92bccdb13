/** Which session answers in which chat of a bot. */
import { isRecord } from "@riziro/shared";
import type { ImBindingUpdate, ImChatBinding } from "@riziro/shared/messages";
import { createJsonDocument } from "@riziro/session-store/files";
import { normalizeAgentRuntime } from "@riziro/shared/sessions";
import type { BridgesPorts } from "../ports";

export interface Bindings {
  get(chatId: string): ImChatBinding | undefined;
  list(): readonly ImChatBinding[];
  /** In the place of the chat's earlier one. */
  put(binding: ImChatBinding): void;
  remove(chatId: string): boolean;
  /** They no longer own the chats that they have begun. */
  disown(userIds: readonly string[]): void;
  /** Those of another computer whose sessions have come along. */
  adopt(packed: unknown): void;
  /** As the person wants it. Undefined when that cannot be: an unknown place, or the session of another chat. */
  update(change: ImBindingUpdate): ImChatBinding | undefined;
}

type BindingsPorts = Pick<BridgesPorts, "sessions" | "settings">;

export function openBindings(path: string, { sessions, settings }: BindingsPorts): Bindings {
  const document = createJsonDocument<readonly ImChatBinding[]>({
    path,
    parse(stored) {
      if (!Array.isArray(stored)) throw new Error("不是聊天绑定的列表");
      return stored.filter(isBinding);
    },
    initial: () => [],
  });
  /** A model that was chosen in a chat lasts until the next start. */
  function restored(binding: ImChatBinding): ImChatBinding {
    const { agentChannelId = binding.channelId, agentModelId = binding.modelId } = settings();
    return binding.coreId ? binding : { ...binding, channelId: agentChannelId, modelId: agentModelId };
  }
  /** Those whose session is gone begin anew with the next message. */
  const bindings = new Map(
    document
      .read()
      .value.filter(({ coreId, sessionId }) => coreId !== undefined || !sessionId || sessions.getSession(sessionId))
      .map((binding) => [binding.chatId, restored(binding)]),
  );
  const store = () => document.write([...bindings.values()]);

  /** Its session may have been moved since. */
  const current = (binding: ImChatBinding): ImChatBinding => ({
    ...binding,
    workspaceId: sessions.getSession(binding.sessionId)?.workspaceId ?? binding.workspaceId,
  });

  return {
    get(chatId) {
      const binding = bindings.get(chatId);
      return binding && current(binding);
    },
    list: () => [...bindings.values()].map(current),
    put(binding) {
      bindings.set(binding.chatId, binding);
      store();
    },
    remove(chatId) {
      const wasThere = bindings.delete(chatId);
      if (wasThere) store();
      return wasThere;
    },
    disown(userIds) {
      const owned = [...bindings.values()].filter(({ userId }) => userIds.includes(userId));
      for (const binding of owned) bindings.set(binding.chatId, { ...binding, userId: "" });
      if (owned.length > 0) store();
    },
    adopt(packed) {
      const foreign = (Array.isArray(packed) ? packed : []).filter(isBinding);
      const known = foreign.filter(({ sessionId }) => sessions.getSession(sessionId));
      for (const binding of known) bindings.set(binding.chatId, binding);
      if (known.length > 0) store();
    },
    update({ chatId, workspaceId, sessionId }) {
      const binding = bindings.get(chatId);
      const session = sessionId === undefined ? undefined : sessions.getSession(sessionId);
      const isTaken = [...bindings.values()].some((one) => one.sessionId === sessionId && one.chatId !== chatId);
      if (!binding || (sessionId !== undefined && (!session || isTaken))) return undefined;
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
      bindings.set(chatId, changed);
      store();
      return changed;
    },
  };
}

const isBinding = (stored: unknown): stored is ImChatBinding =>
  isRecord(stored) && typeof stored.chatId === "string" && typeof stored.sessionId === "string";

/*
 * Lists the chats of one platform with the session that answers in each, and lets a person move a
 * chat to another session or unbind it. The bindings come through useHostData, and the workspaces
 * and sessions they point to come from useBotPlaces. A row compares the two, which is why they are
 * reloaded together. After a successful change a row calls onChanged and the whole list is read
 * again instead of being patched.
 */
import { messagingPlatforms, type MessagingPlatform } from "@riziro/shared/bots";
import type { ImBindingUpdate, ImChatBinding } from "@riziro/shared/messages";
import { RefreshCw, Unlink } from "lucide-react";
import { useCallback } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { useHostData } from "../../../lib/use-host-data";
import { AskingFirst } from "../../../ui/asking-first";
import { Badge } from "../../../ui/badge";
import { Button } from "../../../ui/button";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { StatusNotice } from "../../../ui/status-notice";
import { BindingPlace } from "./binding-place";
import { useBotPlaces } from "./use-bot-places";

/** Which session answers in which chat. */
export function ChatBindings({ platform }: { platform: MessagingPlatform }) {
  const name = messagingPlatforms[platform];
  // Stays the same function between renders, so useHostData receives a new one only when the
  // platform changes.
  const load = useCallback(() => desktopAPI.listBotBindings(platform), [platform]);
  const bindings = useHostData(`${name}聊天绑定`, load, desktopAPI.listBotBindings);
  const { value, failure, isLoading } = bindings;
  const places = useBotPlaces();
  /** Chats have begun sessions since. */
  function reload(): void {
    // Reading the bindings alone would not do: the id of a session begun since would be missing
    // from the places, and its row would call it deleted.
    bindings.reload();
    places.reload();
  }
  return (
    <SettingGroup
      title="聊天绑定"
      description={`每个${name}聊天由一个会话回答。`}
      actions={
        <Button icon={<RefreshCw />} isBusy={isLoading} onClick={reload}>
          刷新
        </Button>
      }
    >
      {failure ? (
        <StatusNotice isLoading={isLoading} message={failure} onRetry={reload} />
      ) : !value ? (
        <StatusNotice isLoading message="正在读取聊天绑定…" />
      ) : value.length === 0 ? (
        <p className="px-4 py-3 text-control text-muted-foreground">
          还没有聊天绑定。获允许的人在{name}里发消息后会自动创建。
        </p>
      ) : (
        value.map((binding) => (
          <BindingRow
            key={`${binding.botId} ${binding.chatId}`}
            platform={platform}
            binding={binding}
            places={places}
            onChanged={reload}
          />
        ))
      )}
    </SettingGroup>
  );
}

interface BindingRowProps {
  platform: MessagingPlatform;
  binding: ImChatBinding;
  places: ReturnType<typeof useBotPlaces>;
  onChanged(): void;
}

function BindingRow({ platform, binding, places, onChanged }: BindingRowProps) {
  const { chatId, chatType, groupName, userName, botId = "", botName, coreId, workspaceId, sessionId } = binding;
  // A direct chat without a user name is told apart by the end of its id: "chat-12345678" gives
  // "345678".
  const name = chatType === "group" ? groupName || "未命名群聊" : userName || `单聊 ${chatId.slice(-6)}`;
  // An id missing from the list counts as deleted only if that can be known. An empty id means
  // that nothing is chosen yet, a binding with a coreId is not judged by these lists, and while
  // the places load they may still lack entries.
  const isGone = (id: string, listed: readonly { id: string }[]) =>
    id !== "" && !coreId && !places.isLoading && !listed.some((one) => one.id === id);
  // Both texts can apply and are then joined. If neither does, this is empty and the description
  // depends on whether there is a session.
  const gone = [
    ...(isGone(workspaceId, places.workspaces) ? ["（工作区已删除）"] : []),
    ...(isGone(sessionId, places.sessions) ? ["（会话已删除）"] : []),
  ].join(" · ");
  const move = useAction("没能更换会话", async (change: ImBindingUpdate) => {
    // A refusal comes back as a falsy answer and not as a rejection. Throwing makes it a failure
    // of the action, and onChanged is skipped.
    if (!(await desktopAPI.updateBotBinding(platform, change)))
      throw new Error("这个会话已经由另一个聊天使用，或者刚刚被删除");
    onChanged();
  });
  return (
    <SettingRow
      label={
        <span className="flex items-center gap-2">
          <span className="min-w-0 wrap-anywhere">{name}</span>
          {botName && <Badge>{botName}</Badge>}
        </span>
      }
      description={gone || (sessionId ? undefined : "下一条消息开始新会话")}
    >
      <BindingPlace binding={binding} name={name} places={places} disabled={move.isBusy} onUpdate={move.run} />
      <AskingFirst
        title="解除这个聊天绑定？"
        description="解除后，该聊天下次发消息会重新创建一个会话，不会删除已有会话本身。"
        confirmLabel="解除绑定"
        failure="没能解除绑定"
        action={async () => {
          // Awaited first, so the list is read after the binding has gone, and a failed removal
          // does not reload it.
          await desktopAPI.removeBotBinding(platform, chatId, botId);
          onChanged();
        }}
      >
        {(ask) => (
          <Button icon={<Unlink />} onClick={ask}>
            解除绑定
          </Button>
        )}
      </AskingFirst>
    </SettingRow>
  );
}

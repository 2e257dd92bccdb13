/*
 * Lists one platform's bots and lets people add, edit, switch and delete them. BotList reads them
 * through usePlatformBots and remembers for which bot the form is open. A caller can put its own
 * head above the list with renderHead, which receives the bots and the same add and reload that
 * the list uses. The rows write through desktopAPI and don't touch the list themselves, so what is
 * shown always comes from usePlatformBots.
 */
import { messagingPlatforms } from "@riziro/shared/bots";
import type { MessengerBot } from "@riziro/shared/messages";
import { Pencil, Plus, Trash2 } from "lucide-react";
import { useState, type ReactNode } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { AskingFirst } from "../../../ui/asking-first";
import { Button } from "../../../ui/button";
import { EmptyState } from "../../../ui/empty-state";
import { IconButton } from "../../../ui/icon-button";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { SkeletonRows } from "../../../ui/skeleton";
import { StatusNotice } from "../../../ui/status-notice";
import { Switch } from "../../../ui/switch";
import { peopleByName } from "./bot-access";
import { BotForm, type AppPlatform } from "./bot-form";
import { ChatBindings } from "./chat-bindings";
import { ConnectionDot, labelOfConnection } from "../connection-status";
import { RefusedSenders } from "./refused-senders";
import { usePlatformBots } from "./use-platform-bots";

/** The bots of one platform, who may use them, and their chats. */
export function BotsPanel({ platform }: { platform: AppPlatform }) {
  return (
    <div className="flex flex-col gap-6">
      <BotList platform={platform} />
      <ChatBindings platform={platform.id} />
    </div>
  );
}

/** What stands above the list can see and do. */
export interface BotsView {
  /**
   * Also empty while the bots are still loading or could not be read, so an empty list here does
   * not prove that there are none.
   */
  bots: readonly MessengerBot[];
  add(): void;
  reload(): void;
}

interface BotListProps {
  platform: AppPlatform;
  renderHead?(view: BotsView): ReactNode;
}

/**
 * An open form gets the bot with the same id from the newest list, so it follows updates while it
 * is open. If that bot has left the list, the form goes on with the one it was opened with. For a
 * new bot there is no id to find, and the form gets undefined.
 */
export function BotList({ platform, renderHead }: BotListProps) {
  const name = messagingPlatforms[platform.id];
  const { value, failure, isLoading, reload } = usePlatformBots(platform.id);
  // Undefined means not read yet and must be kept apart from an empty list. Undefined with a
  // failure shows the notice with a retry, undefined without one shows the skeleton, and an empty
  // list shows the empty state or, below a head of the caller's, nothing.
  const bots = value?.bots;
  /** What the form began with: a bot, or none for a new one. */
  const [edited, setEdited] = useState<{ bot?: MessengerBot } | null>(null);
  // Only null keeps the form closed, so an object without a bot opens it for a new one.
  const add = () => setEdited({});
  return (
    <>
      {renderHead?.({ bots: bots ?? [], add, reload })}
      {/* What stands above says already that there is none. */}
      {!(renderHead && bots?.length === 0) && (
        <SettingGroup
          title={`${name} Bot`}
          description={platform.introduction}
          actions={
            <Button icon={<Plus />} onClick={add}>
              添加 Bot
            </Button>
          }
        >
          {!bots ? (
            failure ? (
              <StatusNotice isLoading={isLoading} message={failure} onRetry={reload} />
            ) : (
              <SkeletonRows count={1} />
            )
          ) : bots.length === 0 ? (
            <EmptyState title={`还没有${name} Bot`} description={platform.guide} />
          ) : (
            bots.map((bot) => <BotRow key={bot.id} platform={platform} bot={bot} onEdit={() => setEdited({ bot })} />)
          )}
        </SettingGroup>
      )}
      {edited && (
        <BotForm
          platform={platform}
          bot={bots?.find(({ id }) => id === edited.bot?.id) ?? edited.bot}
          onClose={() => setEdited(null)}
        />
      )}
    </>
  );
}

interface BotRowProps {
  platform: AppPlatform;
  bot: MessengerBot;
  onEdit(): void;
}

/**
 * While a switch is being saved, the row shows the state that was asked for: an enabled bot
 * appears switched off as long as toggle is busy. Afterwards it shows the bot's own state again,
 * so a failed save springs back without further code. The error text replaces the description only
 * while the status is "error"; a message left under another status is not shown.
 */
function BotRow({ platform, bot, onEdit }: BotRowProps) {
  const { id, name, enabled, allowedUserIds, hasCredentials, status, errorMessage, warningMessage } = bot;
  // Nothing else goes along: what the page shows may be old.
  const toggle = useAction("Bot 没能切换", async (next: boolean) => {
    await desktopAPI.saveBot(platform.id, { id, enabled: next });
  });
  // Used only when the list of allowed people is empty. With hasOwners, people who already are in
  // a chat can go on, so the text must not say that nobody may use the bot.
  const nobody = bot.hasOwners ? "只有已经在聊天的人可以使用" : "还没有允许任何人使用";
  const people = allowedUserIds.length > 0 ? `${peopleByName(allowedUserIds, bot.names)}可以使用` : nobody;
  return (
    <>
      <SettingRow
        icon={<ConnectionDot status={status} />}
        label={name}
        description={
          errorMessage && status === "error" ? (
            <span className="text-danger">{errorMessage}</span>
          ) : (
            <>
              {labelOfConnection(status)} · {people}
              {!hasCredentials && <span className="text-warning"> · 请填写 {platform.secretLabel}</span>}
              {warningMessage && <span className="text-warning"> · {warningMessage}</span>}
            </>
          )
        }
      >
        <IconButton label={`编辑「${name}」`} tooltip="编辑" icon={<Pencil />} onClick={onEdit} />
        <AskingFirst
          title={`删除「${name}」？`}
          description="这台电脑不再接收它的消息。已有的会话保留。"
          confirmLabel="删除 Bot"
          tone="danger"
          failure="Bot 没能删除"
          action={async () => void (await desktopAPI.removeBot(platform.id, id))}
        >
          {(ask) => (
            <IconButton label={`删除「${name}」`} tooltip="删除" tone="danger" icon={<Trash2 />} onClick={ask} />
          )}
        </AskingFirst>
        <Switch
          aria-label={`启用「${name}」`}
          checked={toggle.isBusy ? !enabled : enabled}
          isBusy={toggle.isBusy}
          onChange={toggle.run}
        />
      </SettingRow>
      <RefusedSenders platform={platform.id} bot={bot} />
    </>
  );
}

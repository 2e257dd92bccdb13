import type { BotStatus } from "@riziro/shared/messages";
import { Pencil, Plus, Trash2 } from "lucide-react";
import { useEffect, useState, type ReactNode } from "react";
import { useAction } from "../../lib/use-action";
import { useHostData } from "../../lib/use-host-data";
import { AskingFirst } from "../../ui/asking-first";
import { Button } from "../../ui/button";
import { EmptyState } from "../../ui/empty-state";
import { IconButton } from "../../ui/icon-button";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { SkeletonRows } from "../../ui/skeleton";
import { StatusNotice } from "../../ui/status-notice";
import { Switch } from "../../ui/switch";
import { peopleByName } from "./bot-access";
import { BotForm } from "./bot-form";
import { ChatBindings } from "./chat-bindings";
import { ConnectionDot, labelOfConnection, useBotStatuses } from "./connection-status";
import type { BotPlatform, BotSettings, StoredBotSettings } from "./platforms";
import { RefusedSenders } from "./refused-senders";

/** The bots of one platform, who may use them, and their chats. */
export function BotsPanel({ platform }: { platform: BotPlatform }) {
  return (
    <div className="flex flex-col gap-6">
      <BotList platform={platform} />
      <ChatBindings platform={platform} />
    </div>
  );
}

/** What stands above the list can see and do. */
export interface BotsView {
  bots: readonly StoredBotSettings[];
  statuses: Readonly<Record<string, BotStatus>>;
  add(): void;
  reload(): void;
}

interface BotListProps {
  platform: BotPlatform;
  renderHead?(view: BotsView): ReactNode;
}

export function BotList({ platform, renderHead }: BotListProps) {
  const statuses = useBotStatuses(platform);
  const { value: bots, failure, isLoading, reload } = useHostData(`${platform.label} Bot`, platform.load);
  // A chat can change its bot too.
  useEffect(() => platform.onStatusChanged(reload), [platform, reload]);
  const [edited, setEdited] = useState<BotSettings | StoredBotSettings | null>(null);
  const add = () =>
    setEdited({ name: `${platform.label}助手`, enabled: true, account: "", secret: "", allowedUserIds: [] });
  return (
    <>
      {renderHead?.({ bots: bots ?? [], statuses, add, reload })}
      {/* What stands above says already that there is none. */}
      {!(renderHead && bots?.length === 0) && (
        <SettingGroup
          title={`${platform.label} Bot`}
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
            <EmptyState title={`还没有${platform.label} Bot`} description={platform.guide} />
          ) : (
            bots.map((bot) => (
              <BotRow
                key={bot.id}
                platform={platform}
                bot={bot}
                status={statuses[bot.id]}
                onEdit={() => setEdited(bot)}
                onChanged={reload}
              />
            ))
          )}
        </SettingGroup>
      )}
      {edited && (
        <BotForm
          platform={platform}
          bot={edited}
          names={edited.id === undefined ? undefined : statuses[edited.id]?.names}
          onClose={() => setEdited(null)}
          onSaved={() => {
            setEdited(null);
            reload();
          }}
        />
      )}
    </>
  );
}

interface BotRowProps {
  platform: BotPlatform;
  bot: StoredBotSettings;
  status: BotStatus | undefined;
  onEdit(): void;
  onChanged(): void;
}

function BotRow({ platform, bot, status, onEdit, onChanged }: BotRowProps) {
  const { id, name, enabled, allowedUserIds, hasCredentials } = bot;
  const toggle = useAction("Bot 没能切换", async (next: boolean) => {
    await platform.switchTo(id, next);
    onChanged();
  });
  const connection = status?.status ?? "disconnected";
  const nobody = status?.hasOwners ? "只有已经在聊天的人可以使用" : "还没有允许任何人使用";
  const people = allowedUserIds.length > 0 ? `${peopleByName(allowedUserIds, status?.names)}可以使用` : nobody;
  return (
    <>
      <SettingRow
        icon={<ConnectionDot status={connection} />}
        label={name}
        description={
          status?.errorMessage && connection === "error" ? (
            <span className="text-danger">{status.errorMessage}</span>
          ) : (
            <>
              {labelOfConnection(connection)} · {people}
              {!hasCredentials && <span className="text-warning"> · 请填写 {platform.secretLabel}</span>}
              {status?.warningMessage && <span className="text-warning"> · {status.warningMessage}</span>}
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
          action={async () => {
            await platform.remove(id);
            onChanged();
          }}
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
      <RefusedSenders
        platform={platform.id}
        botId={id}
        botName={name}
        senders={status?.refusedSenders}
        onDecided={onChanged}
      />
    </>
  );
}

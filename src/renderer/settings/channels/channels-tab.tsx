/*
 * Shows the channels of one home and leads from the list to the providers, a new channel or a
 * saved one. ChannelsTab picks the home where there is a choice, and Channels keeps the current
 * view in local state and renders one screen for it. Steps that would abandon a form go through
 * leave, while the list and the provider step switch directly. A list that has not loaded and a
 * list that is empty are different cases with screens of their own.
 */
import type { Channel } from "@riziro/shared/messages";
import type { ProviderId } from "@riziro/shared/providers";
import { useAtom, useAtomValue, useSetAtom } from "jotai";
import { ArrowLeft, Plus } from "lucide-react";
import { useEffect, useEffectEvent, useLayoutEffect, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { channelRefreshTriggerAtom, channelsFailureAtom } from "../../state/channels/channel-list";
import { ownerAtom } from "../../state/core-target/core-target-atoms";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { SettingGroup } from "../../ui/setting-group";
import { SkeletonRows } from "../../ui/skeleton";
import { StatusNotice } from "../../ui/status-notice";
import { useLeaveGuard } from "../dialog/leave-guard";
import { accountAtom } from "../../state/account/account";
import { newChannelWantedAtom, openSettingsAtom } from "../../state/settings/settings-dialog";
import { channelHomeAtom, channelHomesAtom } from "./channel-home";
import { NewChannelView } from "./editor/new-channel-view";
import { SavedChannelView } from "./editor/saved-channel-view";
import { ChannelRow } from "./list/channel-row";
import { readHealth } from "./list/model-health";
import { OfficialGroup } from "./list/official-group";
import { ProviderChooser } from "./providers/provider-chooser";

/**
 * A saved view holds just the id; the channel itself is looked up in the list at each render, so
 * the editor gets its latest version.
 */
type View =
  /** `cameFrom` is what the user has just left: a channel, or a new one that came to nothing. */
  | { name: "list"; cameFrom?: string }
  | { name: "providers"; query?: string }
  | { name: "new"; provider: ProviderId; address: string | undefined }
  | { name: "saved"; id: string; isNew: boolean };

/** The ways to model providers, of this desktop or of the Core that the window works with. */
export function ChannelsTab() {
  const [home, chooseHome] = useAtom(channelHomeAtom);
  const homes = useAtomValue(channelHomesAtom);
  const owner = useAtomValue(ownerAtom);
  const { leave, guard } = useLeaveGuard();
  // Without a Core there is nothing to choose, and Channels brings its own guard.
  if (!homes) return <Channels />;
  // Choosing another home goes through leave because it unmounts the form. The key joins owner and
  // home, so a change of either mounts Channels afresh, and no view with a channel id of one home
  // is carried over to another.
  return (
    <div className="flex flex-col gap-4">
      <SegmentedChoice
        aria-label="谁的渠道"
        options={homes}
        value={home.id}
        onChange={(id) => leave(() => chooseHome(id))}
      />
      <Channels key={`${owner} ${home.id}`} />
      {guard}
    </div>
  );
}

/** The list of them, and one at a time to set up or change. */
function Channels() {
  // The inner read finds the home, the outer one its list, so a change of either renders again.
  const channels = useAtomValue(useAtomValue(channelHomeAtom).listAtom);
  const { leave, guard } = useLeaveGuard();
  const [wanted, setWanted] = useAtom(newChannelWantedAtom);
  const [view, setView] = useState<View>({ name: "list" });
  // An effect event sees the current leave without being a dependency, so the layout effect below
  // runs for a new wish and not for each render.
  const beginWanted = useEffectEvent((query: string) => leave(() => setView({ name: "providers", query })));
  useLayoutEffect(() => {
    // Only null means that nothing is wanted. The wish is cleared before it is served, so that it
    // opens the providers once and not again at the next mount.
    if (wanted === null) return;
    setWanted(null);
    beginWanted(wanted);
  }, [wanted, setWanted]);

  // This return must stay below the hooks. A wish that arrives while the list is missing is still
  // taken, and its view shows when the list is there.
  if (!channels) return <MissingList />;

  // What was left decides the focus in the list: "new" puts it on the add button, a channel id
  // marks the row of that channel as the entrance.
  const showList = (cameFrom?: string) => setView({ name: "list", cameFrom });
  const begin = (provider: ProviderId, address?: string) => setView({ name: "new", provider, address });
  // Undefined when the channel has gone from the list. The saved view then falls through to the
  // list, or to the provider step if no channel remains.
  const edited = view.name === "saved" ? channels.find(({ id }) => id === view.id) : undefined;
  return (
    <>
      {view.name === "new" ? (
        <NewChannelView
          provider={view.provider}
          address={view.address}
          onCreated={({ id }) => setView({ name: "saved", id, isNew: true })}
          onBack={() => leave(() => showList("new"))}
        />
      ) : view.name === "saved" && edited ? (
        <SavedChannelView
          key={edited.id}
          channel={edited}
          isNew={view.isNew}
          onBack={() => leave(() => showList(edited.id))}
        />
      ) : view.name === "providers" || channels.length === 0 ? (
        <ProviderStep
          isWanted={view.name === "providers"}
          query={view.name === "providers" ? view.query : undefined}
          hasList={channels.length > 0}
          onChoose={begin}
          onBack={() => showList("new")}
        />
      ) : (
        <ChannelList
          channels={channels}
          cameFrom={view.name === "list" ? view.cameFrom : undefined}
          onAdd={() => setView({ name: "providers" })}
          onEdit={(id) => setView({ name: "saved", id, isNew: false })}
        />
      )}
      {guard}
    </>
  );
}

function MissingList() {
  // The failure tells a list that could not be loaded from one that is still on its way. Retrying
  // raises a counter, so each click gives the trigger a new value.
  const failure = useAtomValue(channelsFailureAtom);
  const refresh = useSetAtom(channelRefreshTriggerAtom);
  return (
    <SettingGroup>
      {failure ? <StatusNotice message={failure} onRetry={() => refresh((count) => count + 1)} /> : <SkeletonRows />}
    </SettingGroup>
  );
}

interface ProviderStepProps {
  /** The user asked for a new channel; otherwise this stands in for an empty list. */
  isWanted: boolean;
  /**
   * Also the key of ProviderChooser, so another query mounts the chooser anew instead of keeping
   * what was entered in it.
   */
  query: string | undefined;
  hasList: boolean;
  onChoose(provider: ProviderId, address?: string): void;
  onBack(): void;
}

function ProviderStep({ isWanted, query, hasList, onChoose, onBack }: ProviderStepProps) {
  const { isAvailable, isLoggedIn } = useAtomValue(accountAtom);
  const openSettings = useSetAtom(openSettingsAtom);
  return (
    <div className="flex flex-col gap-4">
      <header className="flex items-center gap-2">
        {hasList && <IconButton label="返回渠道列表" icon={<ArrowLeft />} onClick={onBack} />}
        <div className="min-w-0 flex-1">
          <h3 className="text-body font-semibold">添加渠道</h3>
          <p className="text-control text-muted-foreground">选择模型供应商，填入 API Key 就可以开始使用。</p>
        </div>
        {isAvailable && !isLoggedIn && <Button onClick={() => openSettings("account")}>登录团队账号</Button>}
      </header>
      <ProviderChooser key={query} isWanted={isWanted} query={query} onChoose={onChoose} />
    </div>
  );
}

interface ChannelListProps {
  channels: readonly Channel[];
  cameFrom?: string;
  onAdd(): void;
  onEdit(id: string): void;
}

function ChannelList({ channels, cameFrom, onAdd, onEdit }: ChannelListProps) {
  // A channel without the serverManaged mark counts as the user's own, so each channel lands in
  // exactly one of the two lists.
  const own = channels.filter(({ serverManaged }) => !serverManaged);
  const official = channels.filter(({ serverManaged }) => serverManaged);
  return (
    <div className="flex flex-col gap-3">
      <header className="flex items-center gap-3">
        <p className="min-w-0 flex-1 text-control text-muted-foreground">Chat 和 Agent 使用这里启用的模型。</p>
        <Button kind="primary" icon={<Plus />} autoFocus={cameFrom === "new"} onClick={onAdd}>
          添加渠道
        </Button>
      </header>
      <OfficialChannels channels={official} />
      {own.length > 0 && (
        <SettingGroup {...(official.length > 0 && { title: "自己添加的" })}>
          {own.map((channel) => (
            <ChannelRow
              key={channel.id}
              channel={channel}
              isEntrance={channel.id === cameFrom}
              onEdit={() => onEdit(channel.id)}
            />
          ))}
        </SettingGroup>
      )}
    </div>
  );
}

/** The channels of the team account, the same ones together. Their list is renewed when somebody looks at it. */
function OfficialChannels({ channels }: { channels: readonly Channel[] }) {
  // Empty until the health has been read, and it stays so if the request fails.
  const [health, setHealth] = useState<ReturnType<typeof readHealth>>(new Map());
  // The effect depends on this boolean and not on the array. The renewal it starts can bring a new
  // array, and with that as a dependency it would start over.
  const hasSome = channels.length > 0;
  useEffect(() => {
    if (!hasSome) return;
    let isGone = false;
    // The answer is not used here, and a failure is ignored.
    void desktopAPI.listChannels().catch(() => {});
    desktopAPI.getOfficialModelHealth().then(
      (answer) => !isGone && setHealth(readHealth(answer)),
      () => {}, // the models can be used all the same
    );
    // An answer that comes after the cleanup must not set the health any more.
    return () => void (isGone = true);
  }, [hasSome]);
  if (!hasSome) return null;
  // Channels with the same name and provider form one group. Writing the pair as JSON keeps its
  // parts distinct: "a b" with "c" and "a" with "b c" would be the same key if they were merely
  // joined by a space.
  const groups = Map.groupBy(channels, ({ name, provider }) => JSON.stringify([name, provider]));
  return (
    <SettingGroup title="团队账号提供">
      {Array.from(groups, ([key, group]) => (
        <OfficialGroup key={key} channels={group} health={health} />
      ))}
    </SettingGroup>
  );
}

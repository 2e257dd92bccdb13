/*
 * Lays out the connections page as groups of buttons, one for each place, with the panel of the
 * chosen place below them. The chosen id is kept in a resettable atom instead of the component: a
 * click writes it, and leaving the tab resets it. Each render builds the rows afresh from the
 * phone, pairing and Core state and then looks the chosen id up among them, so labels, dots and
 * panel come from the same list.
 */
import { messagingPlatformIds, messagingPlatforms } from "@riziro/shared/bots";
import { useAtom, useAtomValue } from "jotai";
import { Cpu, ImageDown, MessageSquareText, SlidersHorizontal, Smartphone } from "lucide-react";
import { useResetAtom } from "jotai/utils";
import { useEffect, type ReactNode } from "react";
import { currentTarget } from "../../state/core-target/core-rules";
import { coreTargetStateAtom } from "../../state/core-target/core-target-atoms";
import { shownConnectionAtom } from "../../state/settings/settings-dialog";
import { pairedPhonesAtom, phoneServiceAtom } from "../../state/settings/phone";
import { BotDefaults } from "./bots/bot-defaults";
import { ConnectionDot, PlatformDot } from "./connection-status";
import { CorePanel } from "./core/core-panel";
import { coreSummary } from "./core/core-summary";
import { LogoGallery } from "./bots/logo-gallery";
import { PhonePanel } from "./phone/phone-panel";
import { connectionOfPhones, phoneSummary } from "./phone/service-label";
import { platformPanels } from "./bots/platforms";

/** Everything that reaches this computer from elsewhere. */
export function ConnectionsTab() {
  const [chosen, setChosen] = useAtom(shownConnectionAtom);
  const forgetChosen = useResetAtom(shownConnectionAtom);
  // The effect does nothing when the tab opens; the reset function is its cleanup and runs when
  // the tab goes away. Resetting at the start instead would throw away a choice that was written
  // before the tab was mounted.
  useEffect(() => forgetChosen, [forgetChosen]);
  const phones = useAtomValue(phoneServiceAtom);
  const paired = useAtomValue(pairedPhonesAtom);
  const cores = useAtomValue(coreTargetStateAtom);
  // The panels in this list are only element descriptions. React mounts just the one that is put
  // into the section below, so the hooks of the other panels do not run.
  const rows: { name: string; places: Place[] }[] = [
    {
      name: "设备与内核",
      places: [
        {
          id: "kelvo",
          label: "手机 Kelvo",
          summary: phoneSummary(phones, paired?.length),
          words: "配对 扫码 公网 端口 隧道",
          icon: <Smartphone />,
          status: <ConnectionDot status={connectionOfPhones(phones)} />,
          panel: <PhonePanel />,
        },
        {
          id: "core",
          label: "Core",
          summary: coreSummary(cores),
          icon: <Cpu />,
          status: <ConnectionDot status={currentTarget(cores)?.status ?? "disconnected"} />,
          panel: <CorePanel />,
        },
      ],
    },
    {
      name: "消息平台",
      places: messagingPlatformIds.map((platform) => ({
        id: platform,
        label: messagingPlatforms[platform],
        icon: <MessageSquareText />,
        status: <PlatformDot platform={platform} />,
        panel: platformPanels[platform],
      })),
    },
    {
      name: "连接偏好",
      places: [
        {
          id: "defaults",
          label: "默认配置",
          words: "默认工作区 机器人命令",
          icon: <SlidersHorizontal />,
          panel: <BotDefaults />,
        },
        { id: "logos", label: "Logo", icon: <ImageDown />, panel: <LogoGallery /> },
      ],
    },
  ];
  // An id that matches no place leaves this undefined: the section stays empty and no button is
  // marked as current.
  const shown = rows.flatMap(({ places }) => places).find(({ id }) => id === chosen);
  return (
    <div className="flex flex-col gap-6">
      <div className="flex flex-wrap gap-x-6 gap-y-3">
        {rows.map(({ name, places }) => (
          <nav key={name} aria-label={name} className="flex flex-col gap-1.5">
            <span className="text-caption text-muted-foreground">{name}</span>
            <div className="flex flex-wrap gap-2">
              {places.map((place) => (
                <PlaceButton
                  key={place.id}
                  {...place}
                  isActive={place.id === chosen}
                  onClick={() => setChosen(place.id)}
                />
              ))}
            </div>
          </nav>
        ))}
      </div>
      <section id={`bot-settings-panel-${chosen}`} aria-labelledby={`bot-settings-tab-${chosen}`}>
        {shown?.panel}
      </section>
    </div>
  );
}

interface Place {
  /**
   * Must be unique across all groups, since it is the stored choice, the React key and the ending
   * of the DOM ids that tie button, status and panel together.
   */
  id: string;
  label: string;
  /** How it stands, in one line. */
  summary?: string;
  icon: ReactNode;
  /**
   * Left out for places that have no connection of their own, such as the defaults; the button
   * then has neither a dot nor a description.
   */
  status?: ReactNode;
  /** Under which a search finds it, besides its name. */
  words?: string;
  panel: ReactNode;
}

/**
 * The panel is left out because the tab draws it itself, outside the buttons.
 */
interface PlaceButtonProps extends Omit<Place, "panel"> {
  isActive: boolean;
  onClick(): void;
}

/**
 * An aria-label replaces the button's content as its accessible name, so the summary is repeated
 * in it and the dot is brought back through aria-describedby. The section carries the id of the
 * chosen place only, which is why aria-controls is set on the active button alone; on the others
 * it would point at nothing.
 */
function PlaceButton({ id, label, summary, icon, status, words = "", isActive, onClick }: PlaceButtonProps) {
  return (
    <button
      type="button"
      id={`bot-settings-tab-${id}`}
      data-setting-place={words}
      aria-label={summary ? `${label}：${summary}` : label}
      aria-current={isActive ? "page" : undefined}
      aria-controls={isActive ? `bot-settings-panel-${id}` : undefined}
      aria-describedby={status ? `bot-settings-status-${id}` : undefined}
      onClick={onClick}
      className="flex h-8 items-center gap-2 rounded-md border border-line px-3 text-control transition-colors *:[svg]:size-4 live:hover:bg-hover aria-[current=page]:border-primary/40 aria-[current=page]:bg-primary-soft"
    >
      {icon}
      {label}
      {summary && <span className="text-caption text-muted-foreground">{summary}</span>}
      {status && (
        <span className="flex" id={`bot-settings-status-${id}`}>
          {status}
        </span>
      )}
    </button>
  );
}

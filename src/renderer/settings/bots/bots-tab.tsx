import { ImageDown, MessageSquareText, SlidersHorizontal } from "lucide-react";
import { useState, type ReactNode } from "react";
import { BotDefaults } from "./bot-defaults";
import { BotsPanel } from "./bots-panel";
import { PlatformDot } from "./connection-status";
import { FeishuPanel } from "./feishu/feishu-panel";
import { LogoGallery } from "./logo-gallery";
import { dingTalk, feishu, weChat } from "./platforms";
import { WeChatPanel } from "./wechat/wechat-panel";

const messengers = [
  { platform: feishu, panel: <FeishuPanel platform={feishu} /> },
  { platform: weChat, panel: <WeChatPanel /> },
  { platform: dingTalk, panel: <BotsPanel platform={dingTalk} /> },
];

/** Everything that reaches this computer from elsewhere. */
export function BotsTab() {
  const [chosen, setChosen] = useState<string>(feishu.id);
  const rows = [
    {
      name: "消息平台",
      places: messengers.map(({ platform, panel }) => ({
        id: platform.id,
        label: platform.label,
        icon: <MessageSquareText />,
        status: <PlatformDot platform={platform} />,
        panel,
      })),
    },
    {
      name: "连接偏好",
      places: [
        { id: "defaults", label: "默认配置", icon: <SlidersHorizontal />, panel: <BotDefaults /> },
        { id: "logos", label: "Logo", icon: <ImageDown />, panel: <LogoGallery /> },
      ],
    },
  ];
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

interface PlaceButtonProps {
  id: string;
  label: string;
  icon: ReactNode;
  status?: ReactNode;
  isActive: boolean;
  onClick(): void;
}

function PlaceButton({ id, label, icon, status, isActive, onClick }: PlaceButtonProps) {
  return (
    <button
      type="button"
      id={`bot-settings-tab-${id}`}
      aria-label={label}
      aria-current={isActive ? "page" : undefined}
      aria-controls={`bot-settings-panel-${id}`}
      onClick={onClick}
      className="flex h-8 items-center gap-2 rounded-md border border-line px-3 text-control transition-colors *:[svg]:size-4 live:hover:bg-hover aria-[current=page]:border-primary/40 aria-[current=page]:bg-primary-soft"
    >
      {icon}
      {label}
      {status}
    </button>
  );
}

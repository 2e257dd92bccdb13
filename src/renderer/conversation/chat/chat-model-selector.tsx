import { useAtomValue, useSetAtom, useStore } from "jotai";
import { ChevronDown, CircleAlert, Plus } from "lucide-react";
import { useMemo, useRef, useState } from "react";
import { toast } from "sonner";
import { channelsAtom } from "../../state/channels/channel-list";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { ProviderLogo } from "../../state/channels/provider-logo";
import { addChannelAtom } from "../../state/settings/settings-dialog";
import { Button } from "../../ui/button";
import { OptionChooser } from "../../ui/option-chooser";
import { Popover } from "../../ui/popover";
import { SettingsFooter } from "../settings-footer";
import { showConversation } from "./state/conversation-entry";
import type { ModelBinding } from "../models/model-options";
import { modelOptionsAtom, selectedChatModelAtom, useModel } from "./model-state";

const keyOf = ({ channelId, modelId }: ModelBinding) => `${channelId}/${modelId}`;

interface ModelSelectorProps {
  conversationId: string;
  /** The user has chosen and wants to go on writing. */
  onChosen(): void;
}

/** Which model answers in a conversation; without any, the way to the settings. */
export function ChatModelSelector({ conversationId, onChosen }: ModelSelectorProps) {
  const store = useStore();
  const channels = useAtomValue(channelsAtom);
  const models = useAtomValue(modelOptionsAtom);
  const model = useModel(conversationId);
  const addChannel = useSetAtom(addChannelAtom);
  const [isOpen, setIsOpen] = useState(false);
  const hasChosen = useRef(false);
  const options = useMemo(
    () =>
      models.map((each) => ({
        value: keyOf(each),
        label: each.modelName,
        group: each.channelName,
        icon: <ProviderLogo provider={each.provider} />,
        note: each.protocol,
      })),
    [models],
  );

  const choose = useAction("模型选择保存失败，请重试", async (key: string) => {
    const chosen = store.get(modelOptionsAtom).find((each) => keyOf(each) === key);
    if (!chosen) return void toast.error("模型配置已变化，请重新选择");
    const { channelId, modelId } = chosen;
    showConversation(store, await desktopAPI.composer.chat.updateModel(conversationId, modelId, channelId));
    store.set(selectedChatModelAtom, { channelId, modelId });
    hasChosen.current = true;
    setIsOpen(false);
  });

  if (channels?.length === 0) {
    return (
      <Button kind="quiet" icon={<Plus />} onClick={() => addChannel()}>
        添加渠道
      </Button>
    );
  }
  return (
    <Popover
      label="选择模型"
      side="top"
      isList
      isOpen={isOpen}
      onOpenChange={(isOpening) => {
        hasChosen.current = false;
        setIsOpen(isOpening);
      }}
      takesFocus={() => {
        if (hasChosen.current) onChosen();
        return hasChosen.current;
      }}
      trigger={
        <button
          type="button"
          aria-label={model ? `模型：${model.modelName}` : "选择模型"}
          className="flex h-8 max-w-56 min-w-0 items-center gap-1.5 rounded-md px-2 text-control transition-colors hover:bg-hover active:bg-pressed aria-expanded:bg-hover"
        >
          {model ? (
            <ProviderLogo provider={model.provider} />
          ) : (
            channels && <CircleAlert aria-hidden className="size-4 shrink-0 text-warning" />
          )}
          <span className="one-line">{model?.modelName ?? "选择模型"}</span>
          <ChevronDown aria-hidden className="size-3.5 shrink-0 text-muted-foreground" />
        </button>
      }
    >
      {options.length > 0 ? (
        <OptionChooser
          name="模型"
          isSearchable
          options={options}
          value={model ? keyOf(model) : null}
          onChoose={choose.run}
        />
      ) : (
        <p className="px-3 py-4 text-center text-muted-foreground">还没有启用的模型</p>
      )}
      <SettingsFooter tab="channels" onLeave={() => setIsOpen(false)}>
        管理渠道和模型
      </SettingsFooter>
    </Popover>
  );
}

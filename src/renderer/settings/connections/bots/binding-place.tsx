/*
 * Offers two selects for a chat's binding, one for its workspace and one for the sessions of that
 * workspace. It holds no state: each choice goes to onUpdate with the chat's and the bot's id and
 * just the one field that changed, and the selects show whatever binding comes back in the props.
 */
import type { BotPlaces, ImBindingUpdate, ImChatBinding } from "@riziro/shared/messages";
import { Select } from "../../../ui/select";

interface BindingPlaceProps {
  binding: ImChatBinding;
  /** Of the chat, for who hears the page. */
  name: string;
  places: BotPlaces;
  disabled: boolean;
  onUpdate(input: ImBindingUpdate): void;
}

/** In which workspace and session a chat goes on. */
export function BindingPlace({ binding, name, places, disabled, onUpdate }: BindingPlaceProps) {
  const { chatId, botId, workspaceId, sessionId, coreId } = binding;
  // On a Core the chat's own commands choose.
  if (coreId) return null;
  // An archived workspace is offered only while the chat is bound to it, as the select could not
  // show its name otherwise.
  const workspaces = places.workspaces.filter(({ id, archived }) => !archived || id === workspaceId);
  const sessions = places.sessions.filter((one) => one.workspaceId === workspaceId);
  return (
    <>
      <Select
        aria-label={`${name}工作区`}
        placeholder={workspaceId ? "未知工作区" : "选择工作区"}
        disabled={disabled}
        options={workspaces.map((one) => ({ value: one.id, label: one.name }))}
        value={workspaceId}
        onChange={(next) => onUpdate({ chatId, botId, workspaceId: next })}
      />
      <Select
        aria-label={`${name}会话`}
        placeholder={sessionId ? sessionId.slice(0, 8) : "选择会话"}
        disabled={disabled}
        options={sessions.map((one) => ({ value: one.id, label: one.title }))}
        value={sessionId}
        onChange={(next) => onUpdate({ chatId, botId, sessionId: next })}
      />
    </>
  );
}

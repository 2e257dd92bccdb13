import { Select } from "../../ui/select";
import { TextArea } from "../../ui/text-area";
import { useBotPlaces } from "./use-bot-places";

interface BotAccessProps {
  workspaceId: string | undefined;
  /** As it is written, a line for each. */
  people: string;
  /** Blank for the workspace that the person has set for all bots. */
  onWorkspace(id: string): void;
  onPeople(people: string): void;
}

const USUAL = "";

export const peopleIn = (text: string): string[] => text.split(/[\s,，;；]+/).filter(Boolean);

/** Where a bot's agents work, and for whom. */
export function BotAccess({ workspaceId = USUAL, people, onWorkspace, onPeople }: BotAccessProps) {
  const { workspaces } = useBotPlaces();
  return (
    <>
      <Select
        label="默认工作区"
        description="新聊天的会话在这里工作。在聊天里用 /workspace 也能更改。"
        options={[
          { value: USUAL, label: "使用全局默认" },
          ...workspaces.filter(({ archived }) => !archived).map(({ id, name: label }) => ({ value: id, label })),
        ]}
        value={workspaceId}
        onChange={onWorkspace}
      />
      <TextArea
        label="允许使用的人"
        description="每行一个用户 ID。列出的人可以通过这个 Bot 指挥这台电脑：运行命令，读取和修改文件。不知道 ID 时，先保存，再让对方发一条消息，然后在列表里点“允许”。"
        minHeight={64}
        value={people}
        onChange={onPeople}
      />
    </>
  );
}

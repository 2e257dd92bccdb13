import { X } from "lucide-react";
import { useState } from "react";
import { IconButton } from "../../../ui/icon-button";
import { Select } from "../../../ui/select";
import { TextField } from "../../../ui/text-field";
import { useBotPlaces } from "./use-bot-places";

/** By their ids, as their platform calls them. */
type PeopleNames = Readonly<Record<string, string>> | undefined;

interface BotAccessProps {
  workspaceId: string | undefined;
  people: BotPeople;
  /** Not every platform tells them. */
  names?: PeopleNames;
  /** Blank for the workspace that the person has set for all bots. */
  onWorkspace(id: string): void;
}

const USUAL = "";

type BotPeople = ReturnType<typeof useBotPeople>;

/** Who may use a bot, as its form changes it. Whom another window lets in or out meanwhile is in `listed`. */
export function useBotPeople(listed: readonly string[]) {
  const [removed, setRemoved] = useState<readonly string[]>([]);
  const [added, setAdded] = useState("");
  const kept = listed.filter((userId) => !removed.includes(userId));
  return {
    kept,
    added,
    setAdded,
    remove: (userId: string) => setRemoved([...removed, userId]),
    /** What a save says of them: nothing, where nothing was changed. */
    changes: () =>
      removed.length === 0 && !added.trim()
        ? {}
        : { allowedUserIds: [...new Set([...kept, ...added.split(/[\s,，;；]+/).filter(Boolean)])] },
  };
}

/** "王芳、李雷等 5 人" */
export function peopleByName(ids: readonly string[], names: PeopleNames): string {
  const known = ids.flatMap((userId) => names?.[userId] ?? []).slice(0, 2);
  if (known.length === 0) return `${ids.length} 人`;
  return known.length === ids.length ? known.join("、") : `${known.join("、")}等 ${ids.length} 人`;
}

/** Where a bot's agents work, and for whom. */
export function BotAccess({ workspaceId = USUAL, people, names, onWorkspace }: BotAccessProps) {
  const { workspaces } = useBotPlaces();
  const { kept, added, setAdded, remove } = people;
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
      <section aria-label="允许使用的人" className="flex flex-col gap-1.5">
        <h3 className="text-control font-medium">允许使用的人</h3>
        <p className="text-caption text-muted-foreground">
          他们可以通过这个 Bot
          指挥这台电脑：运行命令，读取和修改文件，使用工作区在内置浏览器里登录的账号。要允许别人，先保存，再让对方发一条消息，然后在列表里点“允许”。
        </p>
        {kept.length > 0 && (
          <ul className="flex max-h-44 flex-col divide-y divide-border overflow-y-auto rounded-md border border-border">
            {kept.map((userId) => (
              <li key={userId} className="flex min-h-8 items-center gap-2 pr-1 pl-3 text-control">
                <span className="min-w-0 flex-1 truncate">{names?.[userId] ?? userId}</span>
                {names?.[userId] && (
                  <span className="max-w-40 truncate text-caption text-muted-foreground">{userId}</span>
                )}
                <IconButton
                  label={`不再允许${names?.[userId] ?? userId}`}
                  tooltip="不再允许"
                  icon={<X />}
                  onClick={() => remove(userId)}
                />
              </li>
            ))}
          </ul>
        )}
        <TextField
          aria-label="添加用户 ID"
          placeholder="知道用户 ID 时，也可以填在这里"
          value={added}
          onChange={setAdded}
        />
      </section>
    </>
  );
}
